import { goTo } from './panels.ts';

/** The click on the product's mark in the footer; features that have news there wrap it. */
export function _inboxFooterMailClick(): void {
  goTo('summary');
}
