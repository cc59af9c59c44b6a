import { wait } from '@common/wait';
/** The time in milliseconds between checks of the connection. */
const SOON = 1500;

/**
 * Returns the result of a request, or "waits" if there is no connection. The request then stays on the device until the
 * network is back, so nobody has to wait for it. It also returns "waits" if there is no answer within `patience`
 * milliseconds.
 */
export async function resultUnlessOffline<T>(
  work: Promise<T>,
  isConnected: () => Promise<boolean>,
  patience = Infinity,
): Promise<T | 'waits'> {
  let isDone = false;
  const since = Date.now();
  const waiting = async () => {
    do await wait(SOON);
    while (!isDone && Date.now() - since < patience && (await isConnected()));
    return 'waits' as const;
  };
  try {
    return await Promise.race([work, waiting()]);
  } finally {
    isDone = true;
  }
}
