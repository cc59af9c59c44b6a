import type { NewsfeedMethods, PushToken } from '@common/wire/newsfeed';
import { areaState } from '../area-state';
import { allow, type Handlers } from '../handlers';
import type { World } from '../world';

interface StoredToken extends PushToken {
  userId: number;
  /** The credential with which the person was signed in on the device. */
  credential: string;
}

/** The tokens for sending notifications to devices. A device only gets them for the person who signed in there last. */
const tokensOf = areaState(() => new Map<string, StoredToken>());

/** Stops notifications on a device after somebody has logged out there. */
export function removePushToken(world: World, credential: string): void {
  for (const [device, storedToken] of tokensOf(world)) {
    if (storedToken.credential === credential) {
      tokensOf(world).delete(device);
    }
  }
}

export const pushTokens: Handlers<NewsfeedMethods> = {
  findUsersTokens: allow('account', (_, { world, userId }) => {
    // Devices on which the person was signed out get no more notifications.
    const ownTokens = [...tokensOf(world).values()].filter(
      (storedToken) => storedToken.userId === userId && world.ownerOf(storedToken.credential) === userId,
    );
    return { tokens: ownTokens.map(({ deviceUuid, token }) => ({ deviceUuid, token })) };
  }),
  saveNotificationToken: allow('account', ({ deviceJson: { uuid }, token }, session) => {
    const { world, userId, credential } = session;
    // A device may have got a new id, so remove the token from its old one.
    for (const [device, storedToken] of tokensOf(world)) {
      if (storedToken.token === token) {
        tokensOf(world).delete(device);
      }
    }
    tokensOf(world).set(uuid, { deviceUuid: uuid, token, userId, credential });
    return {};
  }),
};
