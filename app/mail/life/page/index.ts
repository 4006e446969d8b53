import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({ key: 'places', label: 'Places', icon: 'store', tables: ['company', 'email'], open: (place) => on._placesOpen(place) });
panel({
  key: 'people',
  label: 'People',
  icon: 'users',
  within: () => 'places',
  tables: ['contact', 'email'],
  open: (place) => on._peopleOpen(place),
});
panel({
  key: 'bills',
  label: 'Bills',
  icon: 'receipt',
  // A marked row stays, faded, until the page is opened again.
  tables: [],
  open: (place) => on._billsOpen(place),
});
