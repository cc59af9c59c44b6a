/*
 * Turns members, their answers and their invoices into the texts and numbers of a report's cells.
 * A column key selects the value, while the caller passes in the lookups, translations and date
 * formatting, so nothing is loaded here. Missing data mostly becomes an empty text, so that a cell
 * stays blank. Membership totals and overdue amounts are calculated separately from lists of
 * invoices.
 */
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
import {
  birthdayOrEmpty,
  fullName,
  guardianIdsOf,
  hasStoppedEmails,
  isLive,
  parseGender,
} from '@common/members';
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
  /**
   * One paid invoice is enough for "Paid", even if others are still open. The empty status means
   * that there are no invoices.
   */
  status: 'Paid' | 'Pending' | 'Assigned' | '';
  requested: string;
  amountPaid: number;
  amountDue: number;
  paymentMethod: string;
}

/**
 * The order of the invoices matters: the request date comes from the first one, and the payment
 * method from the last paid one.
 */
export function membershipData(invoices: readonly Invoice[], formatDay: FormatDay): MembershipSummary {
  const [firstInvoice] = invoices;
  if (!firstInvoice) return { status: '', requested: '', amountPaid: 0, amountDue: 0, paymentMethod: '' };

  const paidInvoices = invoices.filter(isPaid);
  const partPayments = invoices.map(({ partPaid = 0 }) => partPaid);
  const receivedAmounts = paidInvoices.filter(isPaymentReceived).map(chargedAmount);
  // Paid invoices stay in this list, so amountDue is the whole charge and not what is left. For a
  // single unpaid invoice with a charged amount of 80 and a part payment of 20, amountPaid is 20
  // and amountDue is 100.
  const requestedAmounts = invoices
    .filter((invoice) => invoice.refundedTimestamp < 1 && !isSettledByCredit(invoice))
    .map(chargedAmount);
  // A paidTimestamp of -1 isn't enough for "Pending"; the same invoice must also have a bank
  // payment.
  const isPending = invoices.some((invoice) => invoice.paidTimestamp === -1 && hasBankPayment(invoice));
  const isDirectDebit = isPending || firstInvoice.paymentType === 'GOCARDLESS';
  const unpaidStatus = isPending ? 'Pending' : 'Assigned';
  return {
    status: paidInvoices.length ? 'Paid' : unpaidStatus,
    requested: formatDay(firstInvoice.createdTimestamp, 'dd/LL/yy'),
    amountPaid: sumAmounts([...receivedAmounts, ...partPayments]),
    amountDue: sumAmounts([...requestedAmounts, ...partPayments]),
    paymentMethod: paidInvoices.at(-1)?.paymentType ?? (isDirectDebit ? 'GOCARDLESS' : ''),
  };
}

/** The total of a member's overdue payments. */
export function overdueAmount(invoices: readonly Invoice[], now = Date.now()): number {
  // A payment that is due at exactly this moment isn't overdue yet.
  const overdueInvoices = invoices.filter((invoice) => isOwed(invoice) && invoice.paymentDueTimestamp < now);
  return sumAmounts(overdueInvoices.map(amountDue));
}

/** Returns "Yes" or "No" in the reader's language. */
type FormatYesOrNo = (isYes: boolean) => string;
type Translate = (key: string) => string;

export interface AnswerFormatters {
  formatYesOrNo: FormatYesOrNo;
  /**
   * Selects the address book in which the signer's relationship to the member is looked up.
   */
  addressBookId: number;
  findMember: (userAccountId: number) => Contact | undefined;
  formatDay: FormatDay;
}

/** An answer as text. For a declaration, it names the person who has signed it and their relationship to the member. */
export function printedAnswer(
  question: RegistrationOption,
  answer: RegistrationAnswer | undefined,
  member: Pick<Contact, 'userAccountId'>,
  formatters: AnswerFormatters,
): string {
  if (!answer) return '';

  // This has to come before the check of the type: an outdated answer is printed by answerText
  // even if the question is a declaration or has several choices.
  const isYesOrNo = question.type === 'BOOLEAN' || hasOutdatedAnswer({ ...question, value: answer });
  if (isYesOrNo) return answerText(question, answer, formatters.formatYesOrNo);
  if (question.type === 'DECLARATION') return signatureText(answer, member, formatters);

  const text = answer.textValue ?? '';
  const allowsSeveralChoices = question.type === 'MULTInMULTIANSWER';
  return allowsSeveralChoices ? splitAnswer(text, choicesOf(question)).join(', ') : text;
}

/** The name of the person who has signed a declaration, such as "Ana Ruiz (Mother), 12/05/2026, 18:30". */
function signatureText(
  answer: RegistrationAnswer,
  { userAccountId }: Pick<Contact, 'userAccountId'>,
  { addressBookId, findMember, formatDay }: AnswerFormatters,
): string {
  const isSigned = !!answer.booleanValue;
  if (!isSigned) return '';

  // The relationship is read from the signer's side, among their dependants in this address book.
  // An unknown signer leaves only the time in the text.
  const signer = findMember(answer.userValue ?? 0);
  const relationship = signer?.dependants?.[addressBookId]?.[userAccountId]?.relationshipType;
  // Someone who signs for themselves is named without a relationship.
  const isRelative = signer?.userAccountId !== userAccountId && !!relationship;
  const signerName = signer ? fullName(signer) : '';
  const signerText = isRelative ? `${signerName} (${relationship})` : signerName;
  const signedAt = answer.answered ? formatDay(answer.answered, 'dd/MM/yyyy, HH:mm') : '';
  return [signerText, signedAt].filter(Boolean).join(', ');
}

export type LabelKind = 'registrationGroup' | 'trainingGroups' | 'clubSection' | 'actualTeam';

/**
 * A training group is recognised by having none of the three display flags, so setting one of them
 * on a group removes it from this column.
 */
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
  const groups = addressLabels.filter(isLive).flatMap((role) => findGroupOfKind(role, kind, labels) ?? []);
  // Different groups can lead to the same name, for example two teams in one section, so each name
  // is kept once, in the order of the roles.
  const names = new Set(groups.map(({ name }) => name));
  return [...names].join(', ');
}

/** The group in which a member has this role, if it is of this kind. For "clubSection", it is the section above it. */
function findGroupOfKind(
  { contactLabelId, clubRole }: AddressLabel,
  kind: LabelKind,
  labels: ReadonlyMap<number, ContactLabel>,
): ContactLabel | undefined {
  // A role whose group isn't in the map is left out of all these columns.
  const group = labels.get(contactLabelId);
  if (!group) return undefined;
  if (kind === 'trainingGroups') return isTrainingGroup(group) ? group : undefined;

  const isPlayerOrManager = clubRole.isPlayer || clubRole.isManager;
  if (!isPlayerOrManager) return undefined;
  // Any group can lead to its section here, whatever its display flags are. Without a known parent
  // section, the role adds nothing.
  if (kind === 'clubSection') return labels.get(group.parentSectionContactLabelId);

  const isOfKind = kind === 'registrationGroup' ? group.displayRegistration : group.displayTeam;
  return isOfKind ? group : undefined;
}

export interface ProfileFormatters {
  formatYesOrNo: FormatYesOrNo;
  translate: Translate;
  labels: ReadonlyMap<number, ContactLabel>;
  /**
   * With 0 or less, the seasonOptIn column says "No" for everyone.
   */
  seasonId: number;
  /** The ids of members who have signed the form. Undefined if this couldn't be loaded. */
  signedMemberIds?: ReadonlySet<number>;
  formatDay: FormatDay;
}

const firstMobileNumber = ({ mobiles }: Contact) => String(mobiles[0]?.number ?? '');

/** The value of a profile column for a member. */
export function profileValue(
  key: string,
  member: TableMember,
  formatters: ProfileFormatters,
): string | number {
  const { labels, seasonId, signedMemberIds, formatDay, formatYesOrNo, translate } = formatters;
  // Group and guardian columns are handled first, because their keys aren't in the list of values
  // below.
  if (key in labelKinds) return groupNames(member, key as LabelKind, labels);

  const guardianColumn = guardianColumnPattern.exec(key);
  if (guardianColumn) {
    const [, number, detail] = guardianColumn;
    return guardianValue(member, Number(number), detail);
  }

  const gender = parseGender(member.gender);
  const { address, guardiansList, dependantsList, position, brivelSettings } = member;
  // These are functions so that only the requested column is calculated for each member.
  const values: Record<string, () => string | number | null | undefined> = {
    membershipId: () => member.userAccountId,
    // A gender that parseGender doesn't recognise is shown as it is stored.
    gender: () => (gender ? translate(`contactDetail.genders.${gender}`) : member.gender),
    // This includes teams where the member is a parent or helper, followed by this role.
    teams: () => unescapeMarkup(member.teams ?? ''),
    admin: () => formatYesOrNo(member.voucherAdministrator),
    // If the forms couldn't be loaded, the cell stays empty, because "No" would claim that the
    // member hasn't signed.
    reFormComplete: () => signedMemberIds && formatYesOrNo(signedMemberIds.has(member.userAccountId)),
    // Without the first condition, a season id of 0 would match members whose own value is 0.
    seasonOptIn: () => formatYesOrNo(seasonId > 0 && address.requireOptInSeasonId === seasonId),
    ehCovid: () => formatYesOrNo(!!brivelSettings?.ehParticipation),
    // The id is -1 if it was removed.
    pcMatch: () => Math.max(0, address.clubData?.playCricket?.memberId ?? 0) || '',
    // The membership number takes the place of "Yes" if there is one.
    ngbReg: () => brivelSettings?.ngbMembershipId || formatYesOrNo(!!brivelSettings?.ngbRegistration),
    mobile: () => firstMobileNumber(member),
    shirtNo: () => position && position.shirtNo,
    position: () => position && position.position,
    joined: () => member.daysSinceJoined,
    created: () => formatDay(address.createdTimestamp, 'dd/MM/yyyy'),
    // A member without any activity gets an empty cell instead of a number of days.
    active: () => (member.lastActiveTimestamp > 0 ? member.daysSinceActive : ''),
    apps: () => [member.iosApp ? 'iOS' : '', member.androidApp ? 'Android' : ''].filter(Boolean).join(', '),
    appVersion: () => formatAppVersions(brivelSettings?.appVersions),
    address: () => [address.address1, address.address2, address.address3].filter(Boolean).join(', '),
    city: () => address.city,
    country: () => address.country || member.countryName,
    postcode: () => address.postCode,
    family: () =>
      [...guardiansList, ...dependantsList.map(({ contact }) => contact)].map(fullName).join(', '),
    notes: () => address.notes,
    dob: () => birthdayOrEmpty(member.dob),
    brivelmail: () => formatYesOrNo(!hasStoppedEmails(member)),
  };
  const getValue = Object.hasOwn(values, key) ? values[key] : undefined;
  // Only null and undefined become empty, so a value of 0 days is still shown.
  if (getValue) return getValue() ?? '';

  // All other columns have the name of the member's field.
  return member[key as 'firstName' | 'lastName' | 'email' | 'occupation'] ?? '';
}

/** Columns such as "guardian1Name" and "guardian2Email". */
const guardianColumnPattern = /^guardian([12])(Name|Number|Email)$/;

/** The name, phone number or email address of a member's first or second guardian. */
function guardianValue(member: TableMember, number: number, detail = ''): string {
  // Other relatives, and parents without rights, aren't included.
  const guardianIds = guardianIdsOf(member, member.addressBookId);
  // Filtering comes before counting. If the list holds an aunt without rights, then the mother and
  // the father, "guardian1" is the mother and "guardian2" the father.
  const guardians = member.guardiansList.filter(({ userAccountId }) => guardianIds.includes(userAccountId));
  const guardian = guardians[number - 1];
  if (!guardian) return '';
  if (detail === 'Name') return fullName(guardian);
  return detail === 'Number' ? firstMobileNumber(guardian) : guardian.email;
}

/**
 * Typed as a record of LabelKind, so a new kind doesn't compile until it is added here, where
 * profileValue looks for it.
 */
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
  {
    findMember,
    formatDay,
    translate,
  }: Pick<AnswerFormatters, 'findMember' | 'formatDay'> & { translate: Translate },
): string {
  if (!invoice) return '';

  const { paidTimestamp, paymentType, partPaid = 0, userAccountId, paidById = 0 } = invoice;
  // With a paidById of 0 or 1, the invoice's own member is named as the payer.
  const isPayerKnown = paidById > 1;
  const payer = findMember(isPayerKnown ? paidById : userAccountId);
  const values: Record<string, () => string> = {
    paymentDate: () => (paidTimestamp > 0 ? formatDay(paidTimestamp, 'dd/MM/yyyy') : ''),
    // The part payment is added to the charged amount, and two decimals are always written: 30 and
    // 12.5 give "42.50".
    amount: () => sumAmounts([chargedAmount(invoice), partPaid]).toFixed(2),
    productTitle: () => invoiceTitle(invoice),
    productDescription: () => productDescriptions(invoice),
    paymentMethod: () => (paymentType ? translate(`payments.types.${paymentType}`) : ''),
    paidBy: () => (payer ? fullName(payer) : ''),
    reference: () => invoice.reference,
  };
  return values[key]?.() ?? '';
}

function productDescriptions({ invoiceProducts }: Invoice): string {
  // Products without a description are skipped, and a repeated description is written once.
  const descriptions = new Set(invoiceProducts.flatMap(({ description }) => description || []));
  return [...descriptions].join(', ');
}
