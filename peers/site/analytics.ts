/** Takes the application's reports, and gives the latest back to a developer or a test that asks. */
import { failure, json, type Routes } from '../shared/http.ts';
import { type Fields, isRecord } from '../shared/values.ts';
import type { WithAccount } from './edge.ts';

const REPORTS_KEPT = 500;

function reportRoutes(path: string, withAccount: WithAccount): Routes {
  let reports: Fields[] = [];
  return {
    [`POST ${path}`]: withAccount(({ json: report }) => {
      if (!isRecord(report) || !report.turn_id) return failure(400, 'The report names no turn.');
      reports = [...reports, report].slice(-REPORTS_KEPT);
      return json({});
    }),
    [`GET ${path}`]: withAccount(() => json({ reports })),
  };
}

export function analyticsRoutes(withAccount: WithAccount): Routes {
  return {
    ...reportRoutes('/api/analytics/ai-provider-event', withAccount),
    ...reportRoutes('/api/analytics/ttfw-event', withAccount),
  };
}
