import type { NewsfeedMethods, PushToken } from '@common/wire/newsfeed';
import { allow, type Guarded } from '../handlers';
import { areaState } from '../world';

/** By person; one for each of their devices. */
const tokensOf = areaState(() => new Map<number, PushToken[]>());

export const pushTokens: Guarded<NewsfeedMethods> = {
  findUsersTokens: allow('account', (_, { world, userId }) => ({
    tokens: tokensOf(world).get(userId) ?? [],
  })),
  saveNotificationToken: allow('account', ({ deviceJson: { uuid }, token }, { world, userId }) => {
    const others = (tokensOf(world).get(userId) ?? []).filter(({ deviceUuid }) => deviceUuid !== uuid);
    tokensOf(world).set(userId, [...others, { deviceUuid: uuid, token }]);
    return {};
  }),
};
