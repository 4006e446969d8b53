const secretName = /key|token|secret|password|auth/i;
const shortest = 8;

/** The credentials that a request carries in its head, its address or its form. */
function credentialsIn(url: URL, headers: Headers, body: unknown): string[] {
  const form = body instanceof URLSearchParams ? [...body] : [];
  return [...headers, ...url.searchParams, ...form]
    .filter(([name]) => secretName.test(name))
    .map(([, value]) => value.replace(/^(?:Bearer|Basic|Token) /i, ''))
    .filter(({ length }) => length >= shortest);
}

/** Some services quote the key that they refuse, and their words end up on a screen, in a record or in the log. */
export function withoutQuotedKeys(response: Response, url: URL, headers: Headers, body: unknown): Response {
  if (response.ok) return response;
  const readText = response.text.bind(response);
  const text = async (): Promise<string> =>
    credentialsIn(url, headers, body).reduce((said, credential) => said.replaceAll(credential, '•••'), await readText());
  return Object.assign(response, { text, json: async () => JSON.parse(await text()) as unknown });
}
