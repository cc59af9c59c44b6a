import type { NewsfeedMethods, PushToken } from '@common/wire/newsfeed';
import { allow, type Handlers } from '../handlers';
import { areaState, type World } from '../world';

interface StoredToken extends PushToken {
  userId: number;
  /** The credential with which the person was signed in on the device. */
  credential: string;
}

/** The tokens for notifications, by device. A device only gets those of the person who signed in last. */
const tokensOf = areaState(() => new Map<string, StoredToken>());

/** Stops notifications on a device after somebody has logged out there. */
export function removePushToken(world: World, credential: string): void {
  for (const [device, known] of tokensOf(world)) {
    if (known.credential === credential) {
      tokensOf(world).delete(device);
    }
  }
}

export const pushTokens: Handlers<NewsfeedMethods> = {
  findUsersTokens: allow('account', (_, { world, userId }) => ({
    tokens: [...tokensOf(world).values()]
      .filter((known) => known.userId === userId)
      .map(({ deviceUuid, token }) => ({ deviceUuid, token })),
  })),
  saveNotificationToken: allow('account', ({ deviceJson: { uuid }, token }, session) => {
    const { world, userId, credential } = session;
    for (const [device, known] of tokensOf(world)) {
      if (known.token === token) {
        tokensOf(world).delete(device);
      }
    }
    tokensOf(world).set(uuid, { deviceUuid: uuid, token, userId, credential });
    return {};
  }),
};
