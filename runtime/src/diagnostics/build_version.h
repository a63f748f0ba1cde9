// Which build of the program this is, for the head of the transcript.
#pragma once

#include <string>
#include <string_view>

// The version in build-fingerprint.json beside the program; "version unknown" without one. A
// generated version text wins.
std::string BuildVersionText();

// The text value of "SetupVersion"; empty when the file's text holds none.
std::string FindSetupVersion(std::string_view fingerprint);
