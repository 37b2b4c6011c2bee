import type { HostApp } from '../../platform/host-platform.ts';

export function logGpuStatus(app: HostApp, tag: string): void {
  try {
    console.log(`[GPU] ${tag}:`, app.getGPUFeatureStatus());
  } catch (error) {
    console.error('[GPU] Failed to query GPU feature status:', error);
  }
}
