import { buildApp } from '../../tools/build-server.ts';

/** Once before all journeys: they run the app as it is built for people. */
export default buildApp;
