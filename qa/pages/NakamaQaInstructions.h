/*
 * Lets a page add instruction sections and fetch guidance text in either language.
 */
#pragma once
#include <string>

class Screen;

void SetupQaInstructions(Screen& screen);       // three closed sections
std::string BuildTurkishQaGuidance();
std::string BuildEnglishQaGuidance();
