import type { TableMember } from '@app/payments/invoices/data/centre-member';
import { unescapeMarkup } from '@app/platform/data/markup';
import {
  amountDue,
  chargedAmount,
  hasBankPayment,
  invoiceTitle,
  isOwed,
  isPaid,
  isPaymentReceived,
  isSettledByCredit,
} from '@common/invoices';
import { birthdayOrEmpty, fullName, guardianIdsOf, isLive, parseGender } from '@common/members';
import { sumAmounts } from '@common/money';
import { choicesOf, splitAnswer } from '@common/registration-options';
import { answerText, hasOutdatedAnswer } from '@common/registration-questions';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import { formatAppVersions } from './app-versions';

type FormatDay = (time: number, format: string) => string;

/** The totals of a member's memberships in a season. */
export interface MembershipSummary {
  status: 'Paid' | 'Pending' | 'Assigned' | '';
  requested: string;
  amountPaid: number;
  amountDue: number;
  paymentMethod: string;
}

export function membershipData(invoices: readonly Invoice[], day: FormatDay): MembershipSummary {
  const [first] = invoices;
  if (!first) return { status: '', requested: '', amountPaid: 0, amountDue: 0, paymentMethod: '' };

  const paid = invoices.filter(isPaid);
  const parts = invoices.map(({ partPaid = 0 }) => partPaid);
  const isPending = invoices.some((invoice) => invoice.paidTimestamp === -1 && hasBankPayment(invoice));
  const isDebit = isPending || first.paymentType === 'GOCARDLESS';
  return {
    status: paid.length ? 'Paid' : isPending ? 'Pending' : 'Assigned',
    requested: day(first.createdTimestamp, 'dd/LL/yy'),
    amountPaid: sumAmounts([...paid.filter(isPaymentReceived).map(chargedAmount), ...parts]),
    amountDue: sumAmounts([
      ...invoices
        .filter((invoice) => invoice.refundedTimestamp < 1 && !isSettledByCredit(invoice))
        .map(chargedAmount),
      ...parts,
    ]),
    paymentMethod: paid.at(-1)?.paymentType ?? (isDebit ? 'GOCARDLESS' : ''),
  };
}

/** The total of a member's overdue payments. */
export function overdueAmount(invoices: readonly Invoice[], now = Date.now()): number {
  return sumAmounts(
    invoices.filter((invoice) => isOwed(invoice) && invoice.paymentDueTimestamp < now).map(amountDue),
  );
}

/** Returns "Yes" or "No" in the reader's language. */
type FormatYesOrNo = (is: boolean) => string;
type Translate = (key: string) => string;

export interface AnswerFormatters {
  yesOrNo: FormatYesOrNo;
  addressBookId: number;
  find: (userAccountId: number) => Contact | undefined;
  day: FormatDay;
}

/** An answer as text. For a declaration, it names the person who has signed it and their relationship to the member. */
export function printedAnswer(
  question: RegistrationOption,
  answer: RegistrationAnswer | undefined,
  { userAccountId }: Pick<Contact, 'userAccountId'>,
  { addressBookId, find, day, yesOrNo }: AnswerFormatters,
): string {
  if (!answer) return '';
  if (question.type === 'BOOLEAN' || hasOutdatedAnswer({ ...question, value: answer }))
    return answerText(question, answer, yesOrNo);
  if (question.type === 'DECLARATION') {
    // The form was sent without signing this declaration.
    if (!answer.booleanValue) return '';
    const by = find(answer.userValue ?? 0);
    const relation = by?.dependants?.[addressBookId]?.[userAccountId]?.relationshipType;
    const isOther = !!by && by.userAccountId !== userAccountId;
    const name = by ? `${fullName(by)}${isOther && relation ? ` (${relation})` : ''}` : '';
    const when = answer.answered ? day(answer.answered, 'dd/MM/yyyy, HH:mm') : '';
    return [name, when].filter(Boolean).join(', ');
  }
  const text = answer.textValue ?? '';
  return question.type === 'MULTInMULTIANSWER' ? splitAnswer(text, choicesOf(question)).join(', ') : text;
}

export type LabelKind = 'registrationGroup' | 'trainingGroups' | 'clubSection' | 'actualTeam';

const isTrainingGroup = (label: ContactLabel) =>
  !label.displayRegistration && !label.displayTeam && !label.displayAddressBook;

/**
 * The names of the member's groups of this kind. Only groups where they are a player or manager count, except for
 * training groups.
 */
export function groupNames(
  { addressLabels }: Pick<Contact, 'addressLabels'>,
  kind: LabelKind,
  labels: ReadonlyMap<number, ContactLabel>,
): string {
  const found = addressLabels.filter(isLive).flatMap((place: AddressLabel) => {
    const label = labels.get(place.contactLabelId);
    if (!label) return [];
    if (!place.clubRole.isPlayer && !place.clubRole.isManager) {
      return kind === 'trainingGroups' && isTrainingGroup(label) ? label : [];
    }
    const fitting: Record<LabelKind, () => ContactLabel | undefined | false> = {
      registrationGroup: () => label.displayRegistration && label,
      trainingGroups: () => isTrainingGroup(label) && label,
      clubSection: () => labels.get(label.parentSectionContactLabelId),
      actualTeam: () => label.displayTeam && label,
    };
    return fitting[kind]() || [];
  });
  return [...new Set(found.map(({ name }) => name))].join(', ');
}

export interface ProfileFormatters {
  yesOrNo: FormatYesOrNo;
  say: Translate;
  labels: ReadonlyMap<number, ContactLabel>;
  seasonId: number;
  /** The ids of members who have signed the form. Undefined if this couldn't be loaded. */
  signed?: ReadonlySet<number>;
  day: FormatDay;
}

const firstMobileNumber = ({ mobiles }: Contact) => String(mobiles[0]?.number ?? '');

/** The value of a profile column for a member. */
export function profileValue(key: string, member: TableMember, tools: ProfileFormatters): string | number {
  const { labels, seasonId, signed, day, yesOrNo, say } = tools;
  const gender = parseGender(member.gender);
  const yes = (is: unknown) => yesOrNo(!!is);
  const { address, guardiansList, dependantsList, position } = member;
  const guardian = /^guardian([12])(Name|Number|Email)$/.exec(key);
  if (guardian) {
    // Only guardians are included, and not other relatives or parents without rights.
    const ids = guardianIdsOf(member, member.addressBookId);
    const answering = guardiansList.filter(({ userAccountId }) => ids.includes(userAccountId));
    const one = answering[Number(guardian[1]) - 1];
    if (!one) return '';
    return guardian[2] === 'Name'
      ? fullName(one)
      : guardian[2] === 'Number'
        ? firstMobileNumber(one)
        : one.email;
  }

  const values: Record<string, () => string | number | null | undefined> = {
    membershipId: () => member.userAccountId,
    gender: () => (gender ? say(`contactDetail.genders.${gender}`) : member.gender),
    // This includes teams where the member is a parent or helper, followed by this role.
    teams: () => unescapeMarkup(member.teams ?? ''),
    admin: () => yes(member.voucherAdministrator),
    reFormComplete: () => signed && yes(signed.has(member.userAccountId)),
    seasonOptIn: () => yes(seasonId > 0 && address.requireOptInSeasonId === seasonId),
    ehCovid: () => yes(member.brivelSettings?.ehParticipation),
    // The id is -1 if it was removed.
    pcMatch: () => Math.max(0, address.clubData?.playCricket?.memberId ?? 0) || '',
    ngbReg: () => member.brivelSettings?.ngbMembershipId || yes(member.brivelSettings?.ngbRegistration),
    mobile: () => firstMobileNumber(member),
    shirtNo: () => position && position.shirtNo,
    position: () => position && position.position,
    joined: () => member.daysSinceJoined,
    created: () => day(address.createdTimestamp, 'dd/MM/yyyy'),
    active: () => (member.lastActiveTimestamp > 0 ? member.daysSinceActive : ''),
    apps: () => [member.iosApp ? 'iOS' : '', member.androidApp ? 'Android' : ''].filter(Boolean).join(', '),
    appVersion: () =>
      formatAppVersions(
        (member.brivelSettings as { appVersions?: Record<string, string> } | null)?.appVersions,
      ),
    address: () => [address.address1, address.address2, address.address3].filter(Boolean).join(', '),
    city: () => address.city,
    country: () => address.country || member.countryName,
    postcode: () => address.postCode,
    family: () =>
      [...guardiansList, ...dependantsList.map(({ contact }) => contact)].map(fullName).join(', '),
    notes: () => address.notes,
    dob: () => birthdayOrEmpty(member.dob),
    brivelmail: () => yes((address.stopBrivelMailTimestamp ?? -1) < 1),
  };
  if (key in labelKinds) return groupNames(member, key as LabelKind, labels);

  const plain = member[key as 'firstName' | 'lastName' | 'email' | 'occupation'];
  return (Object.hasOwn(values, key) ? values[key]?.() : plain) ?? '';
}

const labelKinds: Record<LabelKind, true> = {
  registrationGroup: true,
  trainingGroups: true,
  clubSection: true,
  actualTeam: true,
};

/** The value of a column for an invoice. */
export function invoiceValue(
  key: string,
  invoice: Invoice | undefined,
  { find, day, say }: Pick<AnswerFormatters, 'find' | 'day'> & { say: Translate },
): string {
  if (!invoice) return '';
  const { paidTimestamp, paymentType, partPaid = 0, invoiceProducts, userAccountId, paidById = 0 } = invoice;
  const payer = find(paidById > 1 ? paidById : userAccountId);
  const values: Record<string, () => string> = {
    paymentDate: () => (paidTimestamp > 0 ? day(paidTimestamp, 'dd/MM/yyyy') : ''),
    amount: () => sumAmounts([chargedAmount(invoice), partPaid]).toFixed(2),
    productTitle: () => invoiceTitle(invoice),
    productDescription: () =>
      [...new Set(invoiceProducts.flatMap(({ description }) => description || []))].join(', '),
    paymentMethod: () => (paymentType ? say(`payments.types.${paymentType}`) : ''),
    paidBy: () => (payer ? fullName(payer) : ''),
    reference: () => invoice.reference,
  };
  return values[key]?.() ?? '';
}
