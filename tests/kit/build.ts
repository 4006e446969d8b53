import { buildPage } from '../../tools/build-page.ts';

/** Once before all journeys: they open the page as it is built for people. */
export default buildPage;
