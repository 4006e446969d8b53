interface Failure {
  name?: string;
  code?: string;
  message?: string;
  cause?: Failure;
  errors?: Failure[];
}

/** The network's own reason of a failed request, which its error hides behind a bare "fetch failed". */
export function _signInWhy(error: unknown): string {
  const failure = (error ?? {}) as Failure;
  const { cause } = failure;
  const timedOut = [failure, cause].some((one) => one?.name === 'AbortError' || one?.name === 'TimeoutError');
  if (timedOut) return 'no response after 15s';
  return String(cause?.code || cause?.errors?.[0]?.code || cause?.message || failure.code || failure.message || 'unreachable');
}
