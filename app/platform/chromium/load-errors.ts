import type { Protocol } from 'devtools-protocol';

/** The numbers that the framework gives to failed loads. */
const ERROR_CODES: Readonly<Record<string, number>> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_ADDRESS_UNREACHABLE: -109,
};

/** `ConnectionRefused` is ERR_CONNECTION_REFUSED. */
export function errorName(reason: Protocol.Network.ErrorReason): string {
  return `ERR${reason.replace(/[A-Z]/g, (letter) => `_${letter}`).toUpperCase()}`;
}

export class LoadError extends Error {
  readonly errno: number;

  constructor(
    readonly code: string,
    readonly url: string,
  ) {
    const errno = ERROR_CODES[code] ?? -2;
    super(`${code} (${errno}) loading '${url}'`);
    this.errno = errno;
  }
}
