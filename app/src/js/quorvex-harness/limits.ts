/** Highest output budget of a request, and what pipes, files and substitutions may take in any case. */
export const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
