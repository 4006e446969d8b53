import { on } from '#core/page/handlers.ts';
import { panel } from '#core/page/panels.ts';

panel({
  key: 'deepdive',
  label: 'Deep Dive',
  icon: 'layers',
  open(place) {
    if (!place.querySelector('#deepDiveMount')) place.innerHTML = '<div id="deepDiveMount" class="deep-dive"></div>';
    return on.loadDeepDive();
  },
});
