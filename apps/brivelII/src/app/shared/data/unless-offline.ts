import { wait } from '@common/wait';
/** How often to check the connection. */
const CONNECTION_CHECK_INTERVAL_MS = 1500;

/**
 * Returns the result of a request, or "waits" if there is no connection or no answer within `timeoutMs`. The request
 * then stays on the device until the network is back, so nobody has to wait for it.
 */
export async function resultUnlessOffline<Result>(
  request: Promise<Result>,
  isConnected: () => Promise<boolean>,
  timeoutMs = Infinity,
): Promise<Result | 'waits'> {
  let isAnswered = false;
  const startedAt = Date.now();
  const waitUntilOffline = async () => {
    let mayGetAnswer = true;
    while (mayGetAnswer) {
      await wait(CONNECTION_CHECK_INTERVAL_MS);
      const isInTime = Date.now() - startedAt < timeoutMs;
      mayGetAnswer = !isAnswered && isInTime && (await isConnected());
    }
    return 'waits' as const;
  };
  try {
    return await Promise.race([request, waitUntilOffline()]);
  } finally {
    isAnswered = true;
  }
}
