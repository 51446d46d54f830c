// The prelude needs one source file to be compiled with.
