import { autoPayAccount } from '@common/auto-pay';
import type { SignUpMethods, UserAction, UserAttribute } from '@common/wire/sign-up';
import { areaState } from '../area-state';
import { account } from '../contacts/record-access';
import { daysFromToday } from '../demo/tools';
import { allow, type Handlers, refuseUnless, type Session } from '../handlers';
import { isAccountOfClub } from '../payments/accounts/club-accounts';
import { matchesId } from '../record-access';
import type { Account, StoredClub, World } from '../world';

/**
 * The name of the attribute for monthly payments. The club’s attribute contains the account that receives the money,
 * and a member’s attribute contains their consent.
 */
const MONTHLY_PAYMENT_ATTRIBUTE = 'AUTO_PAY';

/** The name of the attribute for the free pack of drills that each new club gets. */
export const FREE_DRILLS_ATTRIBUTE = 'freeFolderAccess';

/** The name of the attribute for the conversation between support staff and their assistant about a member. */
const ASSISTANT_CHAT_ATTRIBUTE = 'usedBrivelAIBot';

/**
 * Attributes of the whole club have one of these numbers in place of a person’s id. Treasurers may change those with 0,
 * and administrators those with -1.
 */
const CLUB_PAYMENTS_ID = 0;
const WHOLE_CLUB_ID = -1;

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
  const isProfileComplete = !!dob && !!gender;
  const actionNames = isProfileComplete
    ? [
        'hasCompletedProfile',
        'seenAdminMenu',
        'seenAdminWelcome',
        'seenPollPrompt',
        'seenPublishedEventUpdate',
        'seenSitesPageBuilder',
        'seenSitesAddSponsors',
        'seenSitesSettings',
      ]
    : [];
  const latestDate = daysFromToday(-200);
  return new Map(actionNames.map((name) => [name, { name, latestDate }]));
}

function createAttribute(
  world: World,
  fields: Pick<UserAttribute, 'userAccountId' | 'dravoVoucherId' | 'name' | 'value'>,
  createdAt: number,
): UserAttribute {
  return { ...fields, attributeId: world.nextId('attribute'), created: createdAt, edited: createdAt };
}

/**
 * How far each member of a demo club has come in the tour of the app. In a new club, the tour is at its beginning.
 * Ordinary members have a value, too, because they may become administrators.
 */
function demoTourProgress(
  world: World,
  { club, dravoVoucherId, createdDateTimestamp }: StoredClub,
): UserAttribute[] {
  const isNewClub = createdDateTimestamp > daysFromToday(-7);
  const value = isNewClub ? 'members' : 'dismissed';
  return world.members(club).map(({ userAccountId }) => {
    const fields = { userAccountId, dravoVoucherId, name: 'onBoardingSlidesProgress', value };
    return createAttribute(world, fields, createdDateTimestamp);
  });
}

/** In demo clubs with monthly payments: the account that receives the money, and the consent of all members. */
function demoMonthlyPayments(world: World, club: StoredClub): UserAttribute[] {
  if (!club.autoPayLimit) return [];

  const { dravoVoucherId, stripeConnectedAccountId, createdDateTimestamp } = club;
  const createPaymentAttribute = (userAccountId: number, value: string) => {
    const fields = { userAccountId, dravoVoucherId, name: MONTHLY_PAYMENT_ATTRIBUTE, value };
    return createAttribute(world, fields, createdDateTimestamp);
  };
  const consents = world
    .members(club.club)
    .map(({ userAccountId }) => createPaymentAttribute(userAccountId, 'true'));
  const receivingAccount = createPaymentAttribute(CLUB_PAYMENTS_ID, `STRIPE:${stripeConnectedAccountId}`);
  return [receivingAccount, ...consents];
}

/** All members of the demo clubs have accepted the privacy notice. */
function demoPrivacyConsents(world: World, club: StoredClub): UserAttribute[] {
  const { dravoVoucherId, editedRegistrationOptions } = club;
  if (!editedRegistrationOptions) return [];

  return world.members(club.club).map(({ userAccountId }) => {
    const fields = { userAccountId, dravoVoucherId, name: 'privacyAccepted', value: 'true' };
    return createAttribute(world, fields, daysFromToday(-80));
  });
}

export function storeUserAction(world: World, userAccountId: number, name: string): void {
  const { actions } = actionsAndAttributesOf(world);
  const updatedActions = new Map(actions.get(userAccountId));
  updatedActions.set(name, { name, latestDate: Date.now() });
  actions.set(userAccountId, updatedActions);
}

export const actionAndAttributeHandlers: Handlers<SignUpMethods> = {
  recordAction: allow('waiting', ({ name }, { world, userId }) => {
    storeUserAction(world, userId, name);
    return {};
  }),
  getUserActions: allow('waiting', ({ targetUserAccountId }, session) => {
    const { world, club, userId, user } = session;
    const { actions, attributes } = actionsAndAttributesOf(world);
    const isOwnRequest = targetUserAccountId === undefined || matchesId(targetUserAccountId, userId);
    refuseUnless(isOwnRequest || user.isSupportUser, 'Only support staff can do this');
    const personId = isOwnRequest ? userId : account(session, targetUserAccountId, 'see').userAccountId;
    const clubId = world.clubs.get(club)?.dravoVoucherId;
    const isRequested = ({ userAccountId, dravoVoucherId, name }: UserAttribute) => {
      const isForAllMembers = userAccountId === CLUB_PAYMENTS_ID || name === FREE_DRILLS_ATTRIBUTE;
      const isForSupport = !!user.isSupportUser && name === ASSISTANT_CHAT_ATTRIBUTE;
      return userAccountId === personId || (isForAllMembers && dravoVoucherId === clubId) || isForSupport;
    };
    return {
      actions: [...(actions.get(personId)?.values() ?? [])],
      attributes: [...attributes.values()].filter(isRequested),
    };
  }),
  setAttribute: allow('waiting', ({ attribute: sentAttribute }, session) => {
    // This cast is safe: the ids of the attribute’s owner and club are checked below.
    const attribute = sentAttribute as unknown as UserAttribute;
    const { world } = session;
    const { attributes } = actionsAndAttributesOf(world);
    const previous = attributes.get(attribute.attributeId);
    const canChange =
      canChangeAttribute(session, attribute.name, attribute) &&
      canChangeAttribute(session, attribute.name, previous ?? attribute);
    refuseUnless(canChange, 'You can’t change this');
    refuseForeignPaymentAccount(session, attribute);
    const now = Date.now();
    const saved = {
      ...attribute,
      attributeId: previous?.attributeId ?? world.nextId('attribute'),
      created: previous?.created ?? now,
      edited: now,
    };
    attributes.set(saved.attributeId, saved);
    return { attribute: saved };
  }),
};

/** Whether the person may change an attribute with this name that belongs to this owner. */
function canChangeAttribute(
  session: Session,
  name: string,
  { userAccountId: ownerId, dravoVoucherId }: UserAttribute,
): boolean {
  const { userId, user, isAdministrator, clubRecord } = session;
  if (user.isSupportUser && name === ASSISTANT_CHAT_ATTRIBUTE) return true;

  const isOfThisClub = dravoVoucherId === clubRecord.dravoVoucherId;
  switch (ownerId) {
    case userId:
      return isOfThisClub || name !== FREE_DRILLS_ATTRIBUTE;
    case WHOLE_CLUB_ID:
      return isOfThisClub && isAdministrator;
    case CLUB_PAYMENTS_ID:
      return isOfThisClub && session.canManagePayments;
    default:
      return false;
  }
}

/** Monthly payments can only go to an account of the same club. */
function refuseForeignPaymentAccount({ world, clubRecord }: Session, attribute: UserAttribute): void {
  const { name, userAccountId: ownerId, value } = attribute;
  const isPaymentAccount = name === MONTHLY_PAYMENT_ATTRIBUTE && ownerId === CLUB_PAYMENTS_ID;
  const paymentAccount = isPaymentAccount ? autoPayAccount(value) : undefined;
  if (!paymentAccount) return;

  const isOwnAccount = isAccountOfClub(world, clubRecord.club, paymentAccount);
  refuseUnless(isOwnAccount, 'This account doesn’t belong to your club');
}
