import { DAY_MS } from '@common/time';
import { socketPath } from '@common/wire/connection';
import type { serve } from '../../apps/server/src/serve';

const MONTH_MS = 30 * DAY_MS;

type Server = Awaited<ReturnType<typeof serve>>;

/**
 * Requests the events once before the measurements. The local server only creates its demo events at the first request,
 * and this delay would be included in the results.
 */
export async function warmUp({ url, world }: Server, personName: string): Promise<void> {
  const { userAccountId } = world.personNamed(personName);
  const login = { userAccountId, userHash: world.createCredential(userAccountId), club: 'saltmarsh' };
  const reply = await sendRequest(url, { method: 'syncEvents', syncTimestamp: -1, ...login });
  const events: { eventFixtureId: number; startDate: number }[] = reply['eventFixtures'] ?? [];
  const eventIds = events
    .filter(({ startDate }) => Math.abs(startDate - Date.now()) < MONTH_MS)
    .map(({ eventFixtureId }) => eventFixtureId);
  await sendRequest(url, { method: 'eventFixturesUsers', eventFixtureIds: eventIds, ...login });
}

async function sendRequest(serverUrl: string, fields: object): Promise<Record<string, never>> {
  const response = await fetch(serverUrl + socketPath, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ ...fields, metadata: { uuid: crypto.randomUUID() } }),
  });
  const { responseData } = (await response.json()) as { responseData: Record<string, never> };
  return responseData;
}
