#pragma once

// Folders that can be written to, and the parts of a file's name, for wide names.

#include <string>

bool isDirectoryWritable(const std::string& path);
std::string findWritableTempDir(); // one with a plain ASCII name
bool deleteFile(const std::wstring& path);

// Names hold either separator; Windows names keep their drive and a second backslash behind it.
std::wstring getFileName(const std::wstring& path);
std::wstring getDriveAndFolder(const std::wstring& path);
