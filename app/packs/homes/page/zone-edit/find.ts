export function byId<Found extends HTMLElement = HTMLElement>(id: string): Found | null {
  return document.querySelector<Found>(`#${CSS.escape(id)}`);
}
