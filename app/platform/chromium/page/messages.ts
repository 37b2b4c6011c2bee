/** What the shim in the page and the host say to each other. */
export type PageMessage =
  | { kind: 'invoke'; id: number; channel: string; args: unknown[] }
  | { kind: 'paths'; id: number }
  | { kind: 'open'; url: string }
  | { kind: 'focus' | 'window-changed' };

export type HostMessage =
  | { kind: 'answer'; id: number; value: unknown }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'event'; channel: string; args: unknown[] };

/** Names of globals that only host and shim know. The shim takes them away before any script of the page runs. */
export interface ShimNames {
  /** Function through which the shim talks to the host. */
  toHost: string;
  /** Function through which the host talks to the shim. */
  fromHost: string;
  /** The files whose paths are being asked for. */
  files: string;
}

export interface ShimOptions {
  names: ShimNames;
  platform: string;
  env: Record<string, string>;
}
