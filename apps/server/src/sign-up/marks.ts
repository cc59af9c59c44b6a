import type { SignUpMethods, UserAction, UserAttribute } from '@common/wire/sign-up';
import { type Handlers, insist } from '../handlers';
import { areaState } from '../world';

const completed: UserAction = { name: 'hasCompletedProfile', latestDate: 1 };

/** Other areas read here what a person did and chose. */
export const marksOf = areaState((world) => ({
  // Who has told the club about themselves isn't asked for it again.
  actions: new Map<number, Map<string, UserAction>>(
    [...world.accounts.values()]
      .filter(({ dob, gender }) => dob && gender)
      .map(({ userAccountId }) => [userAccountId, new Map([[completed.name, completed]])]),
  ),
  attributes: new Map<number, UserAttribute>(),
}));

export const marks: Handlers<SignUpMethods> = {
  recordAction: ({ name }, { world, userId }) => {
    const { actions } = marksOf(world);
    actions.set(userId, new Map(actions.get(userId)).set(name, { name, latestDate: Date.now() }));
    return {};
  },
  getUserActions: (_, { world, userId }) => {
    const { actions, attributes } = marksOf(world);
    return {
      actions: [...(actions.get(userId)?.values() ?? [])],
      attributes: [...attributes.values()].filter((row) => row.userAccountId === userId),
    };
  },
  setAttribute: ({ attribute }, { world, userId, administrator }) => {
    const { attributes } = marksOf(world);
    const known = attributes.get(attribute.attributeId);
    for (const { userAccountId } of [attribute, known ?? attribute]) {
      insist(
        userAccountId === userId || (userAccountId === -1 && administrator),
        'This is not yours to change',
      );
    }
    const now = Date.now();
    const saved = {
      ...attribute,
      attributeId: known?.attributeId ?? attributes.size + 1,
      created: known?.created ?? now,
      edited: now,
    };
    attributes.set(saved.attributeId, saved);
    return { attribute: saved };
  },
};
