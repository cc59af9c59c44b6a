import { autoPayAccount } from '@common/auto-pay';
import type { SignUpMethods, UserAction, UserAttribute } from '@common/wire/sign-up';
import { account } from '../contacts/record-access';
import { daysFromToday } from '../demo/tools';
import { allow, type Handlers, refuseUnless } from '../handlers';
import { isAccountOfClub } from '../payments/accounts/club-accounts';
import { matchesId } from '../record-access';
import { type Account, areaState, type StoredClub, type World } from '../world';

/** What people have done in the app, and choices that the app stores for them. */
export const actionsAndAttributesOf = areaState((world) => ({
  actions: new Map(
    [...world.accounts.values()].map((account) => [account.userAccountId, demoActionsOf(account)]),
  ),
  attributes: new Map(
    world
      .demoClubs()
      .flatMap((club) => [
        ...demoTourProgress(world, club),
        ...demoMonthlyPayments(world, club),
        ...demoPrivacyConsents(world, club),
      ])
      .map((row) => [row.attributeId, row]),
  ),
}));

/** The actions of the demo’s people. They have completed their profile, and seen the introductions of new features. */
function demoActionsOf({ dob, gender }: Account): Map<string, UserAction> {
  const news = ['seenPollPrompt', 'seenPublishedEventUpdate'];
  const site = ['seenSitesPageBuilder', 'seenSitesAddSponsors', 'seenSitesSettings'];
  const names =
    dob && gender ? ['hasCompletedProfile', 'seenAdminMenu', 'seenAdminWelcome', ...news, ...site] : [];
  return new Map(names.map((name) => [name, { name, latestDate: daysFromToday(-200) }]));
}

/**
 * How far the demo’s people have come in the tour of the app. In a new club, they are at its beginning. Everybody has a
 * value, because they may become an administrator.
 */
function demoTourProgress(
  world: World,
  { club, dravoVoucherId, createdDateTimestamp }: StoredClub,
): UserAttribute[] {
  return world.members(club).map(({ userAccountId }) => ({
    attributeId: world.nextId('attribute'),
    userAccountId,
    dravoVoucherId,
    created: createdDateTimestamp,
    edited: createdDateTimestamp,
    name: 'onBoardingSlidesProgress',
    value: createdDateTimestamp > daysFromToday(-7) ? 'members' : 'dismissed',
  }));
}

/** In demo clubs with monthly payments: the account that receives the money, and the consent of all members. */
function demoMonthlyPayments(world: World, club: StoredClub): UserAttribute[] {
  const { dravoVoucherId, autoPayLimit, stripeConnectedAccountId, createdDateTimestamp: created } = club;
  if (!autoPayLimit) return [];
  const row = (userAccountId: number, value: string): UserAttribute => ({
    attributeId: world.nextId('attribute'),
    userAccountId,
    dravoVoucherId,
    created,
    edited: created,
    name: 'AUTO_PAY',
    value,
  });
  const members = world.members(club.club).map(({ userAccountId }) => row(userAccountId, 'true'));
  return [row(0, `STRIPE:${stripeConnectedAccountId}`), ...members];
}

/** All members of the demo clubs have accepted the privacy notice. */
function demoPrivacyConsents(world: World, club: StoredClub): UserAttribute[] {
  const { dravoVoucherId, editedRegistrationOptions } = club;
  if (!editedRegistrationOptions) return [];
  return world.members(club.club).map(({ userAccountId }) => ({
    attributeId: world.nextId('attribute'),
    userAccountId,
    dravoVoucherId,
    created: daysFromToday(-80),
    edited: daysFromToday(-80),
    name: 'privacyAccepted',
    value: 'true',
  }));
}

export function storeUserAction(world: World, userAccountId: number, name: string): void {
  const { actions } = actionsAndAttributesOf(world);
  const done = new Map(actions.get(userAccountId)).set(name, { name, latestDate: Date.now() });
  actions.set(userAccountId, done);
}

/**
 * The name of the attribute for monthly payments. The club’s attribute contains the account that receives the money,
 * and a member’s attribute contains their consent.
 */
const MONTHLY_PAYMENT_ATTRIBUTE = 'AUTO_PAY';

/** The free pack of drills that a club got when it was created. */
export const FREE_DRILLS_ATTRIBUTE = 'freeFolderAccess';

/** The conversation between support staff and their assistant about a member. */
const ASSISTANT_CHAT_ATTRIBUTE = 'usedBrivelAIBot';

export const actionAndAttributeHandlers: Handlers<SignUpMethods> = {
  recordAction: allow('waiting', ({ name }, { world, userId }) => {
    storeUserAction(world, userId, name);
    return {};
  }),
  getUserActions: allow('waiting', ({ targetUserAccountId }, session) => {
    const { world, club, userId, user } = session;
    const { actions, attributes } = actionsAndAttributesOf(world);
    const isOwn = targetUserAccountId === undefined || matchesId(targetUserAccountId, userId);
    refuseUnless(isOwn || user.isSupportUser, 'Only support staff can do this');
    const id = isOwn ? userId : account(session, targetUserAccountId, 'see').userAccountId;
    const clubId = world.clubs.get(club)?.dravoVoucherId;
    return {
      actions: [...(actions.get(id)?.values() ?? [])],
      attributes: [...attributes.values()].filter(
        (row) =>
          row.userAccountId === id ||
          ((row.userAccountId === 0 || row.name === FREE_DRILLS_ATTRIBUTE) &&
            row.dravoVoucherId === clubId) ||
          (user.isSupportUser && row.name === ASSISTANT_CHAT_ATTRIBUTE),
      ),
    };
  }),
  setAttribute: allow('waiting', ({ attribute: asked }, session) => {
    // The owner and the club of the attribute are checked below.
    const attribute = asked as unknown as UserAttribute;
    const { world, userId, user, isAdministrator, clubRecord } = session;
    const { attributes } = actionsAndAttributesOf(world);
    const known = attributes.get(attribute.attributeId);
    for (const { userAccountId, dravoVoucherId } of [attribute, known ?? attribute]) {
      const isOurs = dravoVoucherId === clubRecord.dravoVoucherId;
      refuseUnless(
        (userAccountId === userId && (isOurs || attribute.name !== FREE_DRILLS_ATTRIBUTE)) ||
          (userAccountId === -1 && isOurs && isAdministrator) ||
          (userAccountId === 0 && isOurs && session.canManagePayments) ||
          (user.isSupportUser && attribute.name === ASSISTANT_CHAT_ATTRIBUTE),
        'You can’t change this',
      );
    }
    const account =
      attribute.name === MONTHLY_PAYMENT_ATTRIBUTE &&
      !attribute.userAccountId &&
      autoPayAccount(attribute.value);
    const isClubsOwn = !account || isAccountOfClub(world, clubRecord.club, account);
    refuseUnless(isClubsOwn, 'This account doesn’t belong to your club');
    const now = Date.now();
    const saved = {
      ...attribute,
      attributeId: known?.attributeId ?? world.nextId('attribute'),
      created: known?.created ?? now,
      edited: now,
    };
    attributes.set(saved.attributeId, saved);
    return { attribute: saved };
  }),
};
