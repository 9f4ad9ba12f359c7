#pragma once

#include <kelo/material.h>

// Lets a hit be shaded by who excluded its object from the ray, and by the core otherwise.
class OrlithIntersectionShader : public KUtils::KeloIntersectionShader {
public:
    void shade(KUtils::KeloContext&) override;
    bool keepsResults() override { return true; }
};
