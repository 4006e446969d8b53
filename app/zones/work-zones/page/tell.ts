import { on } from '#core/page/handlers.ts';

type Kind = 'success' | 'error' | 'info' | 'warning';

export function tell(kind: Kind, title: string, msg?: string): void {
  on.showToast({ kind, title, msg });
}

export const byId = <Kind_ extends HTMLElement>(id: string): Kind_ | null => document.getElementById(id) as Kind_ | null;

/** Sends invites by the references of their readers; the route answers `ok` also when nothing went out. */
export interface Sent {
  sent: number;
  errors: { email: string; error: string }[];
  skipped: { reason: string }[];
}
export const notSent = 'The app did not send anything. Copy the link and send it yourself.';

export function whyNothing({ errors, skipped }: Partial<Sent>): string {
  return errors?.map(({ error }) => error).join('; ') || skipped?.map(({ reason }) => reason).join('; ') || notSent;
}
