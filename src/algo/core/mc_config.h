// What each feature flag, and the forced strength, changes in a McConfig record.
#pragma once

#include "zod_mc_config.h"

void McConfigSetPqFeaturesMvrNoOverlap(McConfig* config);
void McConfigSetPqFeaturesGamingScaleMode(McConfig* config);
void McConfigSetPqFeaturesCamera2xInto1xMv(McConfig* config);
void McConfigSetPqFeaturesCameraGfbDecisionDisable(McConfig* config);
void McConfigForceInterp(McConfig* config);
