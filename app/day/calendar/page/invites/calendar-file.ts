import { ask } from '#core/page/ask.ts';
import { handOver } from '#core/page/download.ts';
import { openInvite } from '../../shared/invites.ts';

/** The calendar file at an address that the server gave; empty when it can't be read. */
export async function readFile(url: string): Promise<string> {
  try {
    const answer = await fetch(url);
    return answer.ok ? await answer.text() : '';
  } catch {
    return '';
  }
}

/** Hands the calendar file to the system's calendar program; where there is none, it is downloaded. */
export async function openFile(url: string): Promise<void> {
  const file = new URL(url, location.href).searchParams.get('file') ?? '';
  const answer = await ask(openInvite, { file });
  if (!answer.ok || !answer.opened) handOver('invite.ics', new Blob([await readFile(url)], { type: 'text/calendar' }));
}
