import { request } from '#core/shared/route.ts';
import { documentFile } from '../../shared/document.ts';

export const inlineAddress = (id: string): string => request(documentFile, { id, inline: 1 }).path;

/** The file in the form in which it can be shown; fails with the server's sentence. */
export async function readShown(id: string): Promise<Response> {
  const answer = await fetch(inlineAddress(id));
  if (answer.ok) return answer;
  const refused = (await answer.json().catch(() => ({}))) as { error?: string };
  throw new Error(refused.error || 'This file could not be read.');
}
