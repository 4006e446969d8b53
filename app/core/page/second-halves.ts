/** The second halves of all features that have one, and what is needed once somebody presses, points or fills in a form. */
import './added-people.ts';
import './decimal-comma.ts';
import './focus-at-work.ts';
import './held-press.ts';
import './quick-tips.ts';
import './save-key.ts';
import './second-click.ts';
import './stay-in-place.ts';
import './typed-days.ts';
import './undo-key.ts';

import.meta.glob('/app/*/*/page/second-half.ts', { eager: true });
