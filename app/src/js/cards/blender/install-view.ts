/** What the notice says at each step of Blender's installation. */
import { readText, readTrimmedText, toFiniteNumber } from '../../core/outside-values.ts';

/** As the helper sent it: any field may be missing or of another kind. */
type BlenderInstallProgress = Readonly<Record<string, unknown>>;

export interface InstallView {
  mode: 'determinate' | 'indeterminate' | 'done' | 'error';
  title: string;
  detail: string;
  /** Set for a determinate bar only. */
  percent?: number;
}

/**
 * Decimal megabytes, rounded: 1,500,000 bytes read "2 MB", and 400,000 read "0 MB".
 */
const megabytes = (bytes: number) => `${Math.round(bytes / 1_000_000)} MB`;

export function describeInstall(progress: BlenderInstallProgress): InstallView {
  // Trimmed for a report without a version, which leaves just "Blender".
  const blender = `Blender ${readText(progress.version)}`.trim();
  const title = `Installing ${blender}`;
  const waiting = (detail: string): InstallView => ({ mode: 'indeterminate', title, detail });
  switch (progress.state) {
    case 'downloading': {
      const total = toFiniteNumber(progress.total) ?? 0;
      // Without a usable total there is no share to work out, and a total of 0 would be divided
      // by.
      if (total <= 0) return waiting('Downloading…');
      // Held between 0 and the total, so the percentage stays within 0 to 100. Rounding down keeps
      // 100 for a complete download: 2 of 3 gives 66.
      const received = Math.min(Math.max(0, toFiniteNumber(progress.received) ?? 0), total);
      const detail = `${megabytes(received)} of ${megabytes(total)}`;
      return { mode: 'determinate', title, detail, percent: Math.floor((received * 100) / total) };
    }
    case 'verifying':
      return waiting('Verifying download…');
    case 'extracting':
      return waiting('Unpacking…');
    case 'ready':
      return { mode: 'done', title: `${blender} installed`, detail: 'Ready for 3D modeling' };
    case 'error': {
      const error = readTrimmedText(progress.error) || 'Unknown error';
      // Another sentence follows, so "Full" becomes "Full." while "Full!" stays as it is.
      const sentence = /[.!?…]$/.test(error) ? error : `${error}.`;
      const detail = `${sentence} It retries on the next Blender request.`;
      return { mode: 'error', title: 'Blender install failed', detail };
    }
    // A missing or unknown state still counts as an installation under way.
    default:
      return waiting('Starting…');
  }
}
