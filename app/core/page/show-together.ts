const latest = new WeakMap<HTMLElement, Promise<unknown>>();

/** Parts that come one after another push each other about. So their place is shown once all stand, or those that do after a moment. */
export async function showTogether(place: HTMLElement | null, drawn: Promise<unknown>): Promise<void> {
  if (!place) return;
  latest.set(place, drawn);
  place.style.opacity = '0';
  // Whoever draws tells of what fails; what stands then is shown, too.
  const ended = drawn.catch(() => {});
  await Promise.race([ended, new Promise((resolve) => void setTimeout(resolve, 300))]);
  // What follows the heights of the parts, such as columns, is arranged a frame later.
  await new Promise((resolve) => void requestAnimationFrame(() => requestAnimationFrame(resolve)));
  // Something else may be on its way into the place by now.
  if (latest.get(place) === drawn) place.style.opacity = '';
}
