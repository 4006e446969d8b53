/** An expected refusal: `error` is a sentence that the screen shows unchanged. */
export interface Refused {
  ok: false;
  error: string;
}
export type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/**
 * An address that the server answers and the page asks. `:name` in the path stands for a key of what is sent.
 * The two types live in the constant alone; the fields that carry them are never set.
 */
export interface Route<Sent, Answer> {
  method: Method;
  path: string;
  sent?: Sent;
  answer?: Answer;
}

export function route<Sent, Answer>(method: Method, path: string): Route<Sent, Answer> {
  return { method, path };
}

/** Where to ask `route` for `sent`: the keys named in the path go there, the rest into the query or the body. */
export function request<Sent>(route: Route<Sent, unknown>, sent: Sent): { path: string; body?: string } {
  const rest = { ...sent } as Record<string, unknown>;
  const path = route.path.replace(/:(\w+)/g, (_, key: string) => {
    const part = encodeURIComponent(String(rest[key]));
    delete rest[key];
    return part;
  });
  if (route.method !== 'GET') return { path, body: JSON.stringify(rest) };
  const query = new URLSearchParams();
  for (const [key, value] of Object.entries(rest)) if (value !== undefined && value !== null) query.set(key, String(value));
  return { path: query.size ? `${path}?${query}` : path };
}
