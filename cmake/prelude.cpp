// CMake needs a source file to compile the precompiled header.
