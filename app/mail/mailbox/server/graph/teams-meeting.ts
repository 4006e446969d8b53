import type { App } from '#core/server/app.ts';
import { tokens } from '../door.ts';
import { askGraph, type GraphError } from './api.ts';

export interface MeetingTime {
  subject?: string;
  /** ISO times; half an hour from now when absent. */
  start?: string;
  end?: string;
}
export type TeamsMeeting = { ok: true; joinUrl: string; meetingId: string } | { ok: false; error: string };

const halfHourMs = 30 * 60_000;

/** Makes an online meeting of the connected Outlook account. An invitation goes out without its link when this fails. */
export async function _graphTeamsMeeting(app: App, { subject, start, end }: MeetingTime): Promise<TeamsMeeting> {
  const connected = await app
    .use(tokens)
    ._graphToken()
    .catch(() => '');
  if (!connected) return { ok: false, error: 'Outlook is not connected' };
  const at = (time: string | undefined, laterMs: number): string => new Date(time || app.now() + laterMs).toISOString();
  try {
    const asked = { subject: subject || 'Meeting', startDateTime: at(start, 0), endDateTime: at(end, halfHourMs) };
    const { joinWebUrl, id } = (await (await askGraph(app, 'POST', '/onlineMeetings', asked)).json()) as { joinWebUrl: string; id: string };
    return { ok: true, joinUrl: joinWebUrl, meetingId: id };
  } catch (error) {
    const { status = 0, code = '', message } = error as GraphError;
    const isForbidden = status === 401 || status === 403 || (status && /authorization|forbidden/i.test(code));
    // The connection may be older than the permission.
    const reconnect = 'Teams access not granted yet — disconnect and reconnect Outlook in Settings → Integrations to approve it.';
    return { ok: false, error: isForbidden ? reconnect : message };
  }
}
