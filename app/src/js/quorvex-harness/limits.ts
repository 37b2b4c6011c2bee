/** Highest output budget of a request. */
export const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** Longest text of a word or variable. A script that doubles one round by round has to stop before memory does. */
export const MAX_WORD_LENGTH = MAX_OUTPUT_BYTES;

/** What a pipe, a file or a substitution may take. More than that is refused, never cut. */
export const MAX_CAPTURED_BYTES = 4 * MAX_OUTPUT_BYTES;
