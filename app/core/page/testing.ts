import page from '/index.html?raw';
import './ground.ts';
import './style/index.css';

/** Puts the app's own frame into a test's page, as it stands before any feature has filled it. */
export function openFrame(): void {
  const read = new DOMParser().parseFromString(page, 'text/html');
  for (const script of read.querySelectorAll('script')) script.remove();
  document.body.replaceChildren(...read.body.childNodes);
}

/** What the page asked of the server, and what it is answered: by path without the query, or by method and path. */
export interface Served {
  /** A function is given what was sent; a `Response` goes out as it is. */
  answers: Record<string, unknown>;
  asked: { path: string; query: URLSearchParams; body: unknown }[];
}

/** An object where one was sent; a file or a text as it is. */
function sentBody(body: BodyInit | null | undefined): unknown {
  try {
    return typeof body === 'string' ? JSON.parse(body) : body;
  } catch {
    return body;
  }
}

/** Puts a server of a few fixed answers behind the page. Called before the features are imported. */
export function serve(answers: Record<string, unknown>): Served {
  const served: Served = { answers, asked: [] };
  const real = window.fetch;
  window.fetch = async (input, init) => {
    const address = new URL(String(input instanceof Request ? input.url : input), location.href);
    if (!address.pathname.startsWith('/api/')) return real(input, init);
    const body = sentBody(init?.body);
    served.asked.push({ path: address.pathname, query: address.searchParams, body });
    const found = served.answers[`${init?.method ?? 'GET'} ${address.pathname}`] ?? served.answers[address.pathname];
    const answer = await (typeof found === 'function' ? found(body) : found);
    if (answer instanceof Response) return answer;
    return Response.json(answer ?? { ok: false, error: 'not here' }, { status: answer === undefined ? 404 : 200 });
  };
  return served;
}
