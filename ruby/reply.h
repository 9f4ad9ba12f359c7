#pragma once

// How Python's calls reach Ruby. Whatever fails there ends there: Python's frames lie between.

#include <string>
#include <vector>

bool isRubyThread(); // other threads must not call the functions below

void sendToRubyReadHandler(const std::string& text);
std::wstring callRubyCallback(const std::wstring& name, const std::vector<std::wstring>& arguments);
void showRubyMessage(const std::string& text);
