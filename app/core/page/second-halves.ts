/** The second halves of all features that have one, and what forms need before anybody fills one in. */
import './held-press.ts';

import.meta.glob('/app/*/*/page/second-half.ts', { eager: true });
