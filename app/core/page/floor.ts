/**
 * What stands where notices do, such as the box of a reply, and has them step aside while it is there. Style sheets read
 * the names as `:root[data-floor~='reply']`. They don't ask by `body:has(…)`: the browser would then style the whole
 * window again for each key and each row.
 */
const standing = new Map<string, string>();
let isDue = false;

function look(): void {
  isDue = false;
  const names = [...standing].flatMap(([name, selector]) => (document.querySelector(selector) ? name : [])).join(' ');
  const { dataset } = document.documentElement;
  if ((dataset['floor'] ?? '') !== names) dataset['floor'] = names;
}

/** Before the next picture, so nothing is seen to jump. */
const changes = new MutationObserver(() => {
  if (!isDue) requestAnimationFrame(look);
  isDue = true;
});

/** `selector` finds the element only while it is in sight. */
export function standsOnFloor(name: string, selector: string): void {
  if (!standing.size) changes.observe(document, { subtree: true, childList: true, attributeFilter: ['class', 'hidden'] });
  standing.set(name, selector);
  look();
}
