/*
 * Runs `benchTimeline` through the shared kit and returns what that gives.
 */
import { benchInPage } from '../bench-kit.mjs';

export const bench = () => benchInPage('app/src/js/testing/timeline-bench.ts', 'benchTimeline');
