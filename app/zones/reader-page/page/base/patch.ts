// Makes an element's content match new markup while keeping every node that stays: so typed text, focus, scroll positions,
// open folds and playing videos outlive a redraw. Three attributes steer it:
//   data-key   tells an element from its siblings, as an id does;
//   data-keep  is such a key, and the element is put by while it is off the page, with all that was typed into it;
//   data-held  leaves the element alone: a handler is writing to it.
import type { Html } from '#core/page/html.ts';

const putBy = new Map<string, ChildNode>();

function identityOf(node: Node): string {
  if (!(node instanceof Element)) return node.nodeName;
  const name =
    node.id || (node.getAttribute('data-keep') ?? node.getAttribute('data-key') ?? node.getAttribute('name') ?? node.classList[0]);
  return `${node.nodeName} ${name}`;
}

/** Whether a fold or a dialog is open is the reader's business. */
const isReaders = (attribute: string): boolean => attribute === 'open';

function patchNode(node: Node, wanted: Node): void {
  if (!(node instanceof Element && wanted instanceof Element)) {
    if (node.nodeValue !== wanted.nodeValue) node.nodeValue = wanted.nodeValue;
    return;
  }
  if (node.hasAttribute('data-held')) return;
  const isTicked = wanted.hasAttribute('checked');
  if (node instanceof HTMLInputElement && node.defaultChecked !== isTicked) node.checked = isTicked;
  for (const name of node.getAttributeNames()) if (!wanted.hasAttribute(name) && !isReaders(name)) node.removeAttribute(name);
  for (const { name, value } of wanted.attributes)
    if (node.getAttribute(name) !== value && !isReaders(name)) node.setAttribute(name, value);
  if (node instanceof HTMLSelectElement) patchOptions(node, wanted);
  else patchChildren(node, wanted);
}

/** An option that comes in first counts as chosen: the choice stays the reader's, unless the page itself means another. */
function patchOptions(choice: HTMLSelectElement, wanted: Element): void {
  const meant = (parent: Element): string | null | undefined => parent.querySelector('option[selected]')?.getAttribute('value');
  const [chosen, before] = [choice.selectedOptions[0], meant(choice)];
  patchChildren(choice, wanted);
  if (chosen?.parentNode === choice && before === meant(wanted)) chosen.selected = true;
}

function patchChildren(parent: Element, wanted: ParentNode): void {
  const present = new Map<string, ChildNode[]>();
  for (const node of parent.childNodes) {
    const identity = identityOf(node);
    (present.get(identity) ?? present.set(identity, []).get(identity))?.push(node);
  }
  const nodes = Array.from(wanted.childNodes, (model) => {
    const identity = identityOf(model);
    const node = present.get(identity)?.shift() ?? putBy.get(identity);
    putBy.delete(identity);
    if (node) patchNode(node, model);
    return node ?? model;
  });
  for (const node of [...present.values()].flat()) {
    if (node instanceof Element && node.hasAttribute('data-keep')) putBy.set(identityOf(node), node);
    node.remove();
  }
  // Only what is out of place is moved: a frame that is moved loads again, unless the browser knows `moveBefore`. Mere text gives way.
  let next = parent.firstChild;
  for (const node of nodes) {
    while (node instanceof Element && node.parentNode === parent && next instanceof Text) {
      const text: Text = next;
      next = text.nextSibling;
      text.remove();
    }
    if (node === next) next = node.nextSibling;
    else if (node.parentNode === parent && 'moveBefore' in parent) parent.moveBefore(node, next);
    else parent.insertBefore(node, next);
  }
}

type Box = HTMLInputElement | HTMLTextAreaElement;
/** The boxes of cards that are known by a key of their own, whichever section they are in. */
const boxesOfCards = (parent: Element): Box[] => [
  ...parent.querySelectorAll<Box>('.zp-card[data-key] :is(input:not([type="checkbox"], [type="file"]), textarea)'),
];
const placeOf = (box: Box): string =>
  JSON.stringify([...['.zp-card', '[data-key]'].map((keyed) => box.closest(keyed)?.getAttribute('data-key')), box.name]);

/** Gives the boxes of a card that now stands in another section, with what was typed into them; the one that was in use comes last. */
export function patch(parent: Element, markup: Html): Box[] {
  const focused = document.activeElement;
  const typed = boxesOfCards(parent).filter(({ value, defaultValue }) => value !== defaultValue);
  const model = document.createElement('template');
  model.innerHTML = markup.text;
  patchChildren(parent, model.content);
  if (focused instanceof HTMLElement && focused !== document.activeElement) focused.focus({ preventScroll: true });

  const moved = typed.filter((box) => !box.isConnected && !box.closest('[data-keep]'));
  if (!moved.length) return [];
  const places = new Map(boxesOfCards(parent).map((box) => [placeOf(box), box]));
  return moved
    .toSorted((a, b) => Number(a === focused) - Number(b === focused))
    .flatMap((box) => {
      const now = places.get(placeOf(box));
      return now ? Object.assign(now, { value: box.value }) : [];
    });
}
