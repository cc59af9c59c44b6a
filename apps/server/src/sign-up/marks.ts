import { autoPayAccount } from '@common/auto-pay';
import type { SignUpMethods, UserAction, UserAttribute } from '@common/wire/sign-up';
import { account } from '../contacts/record-access';
import { at } from '../demo/tools';
import { allow, type Handlers, refuseUnless } from '../handlers';
import { isClubs } from '../payments/accounts/club-accounts';
import { matchesId } from '../record-access';
import { type Account, areaState, type StoredClub, type World } from '../world';

/** Other areas read here what a person did and chose. */
export const marksOf = areaState((world) => ({
  actions: new Map([...world.accounts.values()].map((account) => [account.userAccountId, doneBy(account)])),
  attributes: new Map(
    world
      .demoClubs()
      .flatMap((club) => [
        ...toursOf(world, club),
        ...monthlyPaymentsOf(world, club),
        ...privacyOf(world, club),
      ])
      .map((row) => [row.attributeId, row]),
  ),
}));

/** The people of the demo know the app: they have told the club about themselves, and seen their tools and what is new. */
function doneBy({ dob, gender }: Account): Map<string, UserAction> {
  const news = ['seenPollPrompt', 'seenPublishedEventUpdate'];
  const site = ['seenSitesPageBuilder', 'seenSitesAddSponsors', 'seenSitesSettings'];
  const names =
    dob && gender ? ['hasCompletedProfile', 'seenAdminMenu', 'seenAdminWelcome', ...news, ...site] : [];
  return new Map(names.map((name) => [name, { name, latestDate: at(-200) }]));
}

/**
 * How far people came on the tour of the app: in a new club only to its first station. Also who isn't an administrator
 * has seen it, since they may become one.
 */
function toursOf(world: World, { club, dravoVoucherId, createdDateTimestamp }: StoredClub): UserAttribute[] {
  return world.members(club).map(({ userAccountId }) => ({
    attributeId: world.nextId('attribute'),
    userAccountId,
    dravoVoucherId,
    created: createdDateTimestamp,
    edited: createdDateTimestamp,
    name: 'onBoardingSlidesProgress',
    value: createdDateTimestamp > at(-7) ? 'members' : 'dismissed',
  }));
}

/** The club says where the money of its monthly payments goes, and its members that they agree. */
function monthlyPaymentsOf(world: World, club: StoredClub): UserAttribute[] {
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

/** They have read what the club says about their data. */
function privacyOf(world: World, club: StoredClub): UserAttribute[] {
  const { dravoVoucherId, editedRegistrationOptions } = club;
  if (!editedRegistrationOptions) return [];
  return world.members(club.club).map(({ userAccountId }) => ({
    attributeId: world.nextId('attribute'),
    userAccountId,
    dravoVoucherId,
    created: at(-80),
    edited: at(-80),
    name: 'privacyAccepted',
    value: 'true',
  }));
}

export function noteAction(world: World, userAccountId: number, name: string): void {
  const { actions } = marksOf(world);
  const done = new Map(actions.get(userAccountId)).set(name, { name, latestDate: Date.now() });
  actions.set(userAccountId, done);
}

/** Where a club's monthly payments go, and who agrees to them. */
const monthly = 'AUTO_PAY';

/** The pack of drills that a club got when it was made. */
export const packOffer = 'freeFolderAccess';

/** Where support staff and their assistant were with a member. */
const assistantThread = 'usedBrivelAIBot';

export const marks: Handlers<SignUpMethods> = {
  recordAction: allow('waiting', ({ name }, { world, userId }) => {
    noteAction(world, userId, name);
    return {};
  }),
  getUserActions: allow('waiting', ({ targetUserAccountId }, session) => {
    const { world, club, userId, user } = session;
    const { actions, attributes } = marksOf(world);
    const isOwn = targetUserAccountId === undefined || matchesId(targetUserAccountId, userId);
    refuseUnless(isOwn || user.isSupportUser, 'Only support staff may ask for this');
    const id = isOwn ? userId : account(session, targetUserAccountId, 'see').userAccountId;
    const clubId = world.clubs.get(club)?.dravoVoucherId;
    return {
      actions: [...(actions.get(id)?.values() ?? [])],
      attributes: [...attributes.values()].filter(
        (row) =>
          row.userAccountId === id ||
          ((row.userAccountId === 0 || row.name === packOffer) && row.dravoVoucherId === clubId) ||
          (user.isSupportUser && row.name === assistantThread),
      ),
    };
  }),
  setAttribute: allow('waiting', ({ attribute: asked }, session) => {
    // Whose it is, and in which club, is looked at below.
    const attribute = asked as unknown as UserAttribute;
    const { world, userId, user, administrator, clubRecord } = session;
    const { attributes } = marksOf(world);
    const known = attributes.get(attribute.attributeId);
    for (const { userAccountId, dravoVoucherId } of [attribute, known ?? attribute]) {
      const isOurs = dravoVoucherId === clubRecord.dravoVoucherId;
      refuseUnless(
        (userAccountId === userId && (isOurs || attribute.name !== packOffer)) ||
          (userAccountId === -1 && isOurs && administrator) ||
          (userAccountId === 0 && isOurs && session.treasurer) ||
          (user.isSupportUser && attribute.name === assistantThread),
        'This is not yours to change',
      );
    }
    const account = attribute.name === monthly && !attribute.userAccountId && autoPayAccount(attribute.value);
    const isClubsOwn = !account || isClubs(world, clubRecord.club, account);
    refuseUnless(isClubsOwn, 'This account isn’t one of your club');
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
