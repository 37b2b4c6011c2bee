/** Highest output budget of a request, and what pipes, files and substitutions may take in any case. */
export const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** Longest text of a word or variable. A script that doubles one round by round has to stop before memory does. */
export const MAX_WORD_LENGTH = MAX_OUTPUT_BYTES;
