import { route, type Route } from '#core/shared/route.ts';

/** Every route that takes the organization's records out of the app. */
export const LIST: readonly string[] = [
  'POST /api/data-report-csv',
  'POST /api/data-report-xlsx',
  'POST /api/data-report-md',
  'POST /api/data-report-pdf',
  'POST /api/export-all',
  'POST /api/export/to-folder',
  'POST /api/export/to-cloud',
  'POST /api/nam-report-pdf',
  'POST /api/export/contacts-app',
  'GET /api/export/vcard',
  'GET /api/export/stage',
  'GET /api/events/attendee-list.csv',
  'GET /api/device/bundle.html',
];
const exports = new Set(LIST);

export function isExport(method: string, pathname: string): boolean {
  return exports.has(`${method.toUpperCase()} ${pathname}`);
}

export interface ExportsOff {
  ok: false;
  orgBlocked: true;
  exportsOff: true;
  error: string;
}
export function refusal(orgName: string | undefined): ExportsOff {
  const who = orgName?.trim() || 'Your organization';
  return {
    ok: false,
    orgBlocked: true,
    exportsOff: true,
    error: `${who} has turned off exports. Data stays in zovira: it cannot be saved to a file from this app. Ask your organization’s admin if you need a copy.`,
  };
}

/** Why records may not be saved to a file now, for what a window makes itself; empty while they may. */
export const exportsState: Route<object, { ok: true; off: string }> = route('GET', '/api/policy/exports');
