/**
 * Ends a switch that names every case: a new case fails the build there. At run time it does nothing, since stored
 * chats may hold what a later version wrote.
 */
export function passOver(_unknown: never): void {}
