/** How the server's process ends when a live instance already serves its port: no crash, and nothing to start again. */
export const portTakenExit = 75;
/** How it ends when the user asked for a restart. */
export const restartExit = 76;
