/** What has no answer by then may wait for a network. */
const SOON = 1500;

/** The answer, or "waits" for what is kept on the device until there is a network: that holds nobody up. */
export async function orWaits<T>(
  work: Promise<T>,
  isConnected: () => Promise<boolean>,
): Promise<T | 'waits'> {
  let isDone = false;
  const waiting = async () => {
    do await new Promise((later) => setTimeout(later, SOON));
    while (!isDone && (await isConnected()));
    return 'waits' as const;
  };
  try {
    return await Promise.race([work, waiting()]);
  } finally {
    isDone = true;
  }
}
