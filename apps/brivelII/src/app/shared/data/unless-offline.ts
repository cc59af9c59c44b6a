import { wait } from '@common/wait';
/** What has no answer by then may wait for a network. */
const SOON = 1500;

/**
 * The answer, or "waits" for what is kept on the device until there is a network: that holds nobody up. Nor does a server
 * that is silent for longer than `patience`.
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
