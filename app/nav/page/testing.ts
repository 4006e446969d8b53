import { panel } from '#core/page/panels.ts';
import { openFrame } from '#core/page/testing.ts';

/** What the page asked of the server, and what it is answered: by path without the query, or by method and path. */
export interface Served {
  answers: Record<string, unknown>;
  asked: { path: string; query: URLSearchParams; body: unknown }[];
}

/** Puts a server of a few fixed answers behind the page. Called before the features are imported. */
export function serve(answers: Record<string, unknown>): Served {
  const served: Served = { answers, asked: [] };
  const real = window.fetch;
  window.fetch = async (input, init) => {
    const address = new URL(String(input instanceof Request ? input.url : input), location.href);
    if (!address.pathname.startsWith('/api/')) return real(input, init);
    served.asked.push({ path: address.pathname, query: address.searchParams, body: init?.body && JSON.parse(String(init.body)) });
    const answer = served.answers[`${init?.method ?? 'GET'} ${address.pathname}`] ?? served.answers[address.pathname];
    return Response.json((await answer) ?? { ok: false, error: 'not here' }, { status: answer === undefined ? 404 : 200 });
  };
  return served;
}

/** The frame with pages that show nothing but their name, and the menus drawn. */
export async function openMenus(pages: string[]): Promise<void> {
  openFrame();
  for (const key of pages) panel({ key, label: key, icon: 'grid', open: (place) => void (place.textContent = key) });
  await import('./index.ts');
}
