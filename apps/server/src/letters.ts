import { simplifiedText } from '@common/same-person';
import { websiteLanguage } from '@common/site-pages';
import { DAY_MS } from '@common/time';
import type { MailStops } from '@common/wire/manage-club';
import type { ClubRecord } from '@common/wire/session';
import { DateTime } from 'luxon';
import { areaState } from './area-state';
import { directoryOf } from './contacts/state';
import { type NotificationContent, notificationsOf } from './newsfeed/notifications';
import { accountWithEmail, accountWithNumber, mayNeedGuardian } from './sign-up/accounts';
import { sponsorsForEmails } from './website/mail-sponsors';
import type { Account, Member, World } from './world';

export type Language = ReturnType<typeof websiteLanguage>;

export interface LetterText {
  subject: string;
  text: string;
}

/** The words of a letter in each language. The compiler reports a missing language. */
export type LetterTemplate<Values = object> = Record<Language, (values: Values) => LetterText>;

/** A letter whose words somebody has typed. It is the same in all languages. */
export const freeTextLetter: LetterTemplate<LetterText> = {
  en: (written) => written,
  es: (written) => written,
};

/** Stands below a link with which its reader acts for a member without signing in. */
export const personalLinkNote: Record<Language, string> = {
  en: 'This link is only for you. Please don’t pass it on: whoever opens it can answer in your name.',
  es: 'Este enlace es solo para ti. No se lo pases a nadie: quien lo abra puede responder en tu nombre.',
};

/** A link to a member’s profile. The reader may be in several clubs. */
export const profileLink = ({ world, club }: Pick<Sender, 'world' | 'club'>, userAccountId: number): string =>
  `${world.origin}/app/contacts/open/${userAccountId}?clubCode=${encodeURIComponent(club)}`;

/** Formats days, times, amounts and lists of names in the language of a letter. */
export class LocaleFormatter {
  private readonly locale: string;

  constructor(
    readonly language: Language,
    private readonly zone = 'utc',
  ) {
    this.locale = language === 'es' ? 'es-ES' : 'en-GB';
  }

  static of(club: Pick<ClubRecord, 'countryCode' | 'timezone'>): LocaleFormatter {
    return new LocaleFormatter(websiteLanguage(club), club.timezone);
  }

  /** Formats a day: with "date" as "2 May 2031", with "weekday" as "Friday 2 May", with "full" as "Friday 2 May 2031". */
  day(time: number, parts: 'date' | 'weekday' | 'full' = 'date'): string {
    const options: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'long' };
    if (parts !== 'date') {
      options.weekday = 'long';
    }
    if (parts !== 'weekday') {
      options.year = 'numeric';
    }
    return this.toDateTime(time).toLocaleString(options);
  }

  time(time: number): string {
    return this.toDateTime(time).toFormat('HH:mm');
  }

  money(amount: number, currency: string): string {
    return new Intl.NumberFormat(this.locale, {
      style: 'currency',
      currency,
      currencyDisplay: 'narrowSymbol',
    }).format(amount);
  }

  list(names: readonly string[]): string {
    return new Intl.ListFormat(this.locale).format(names);
  }

  private toDateTime(time: number) {
    return DateTime.fromMillis(time, { zone: this.zone, locale: this.locale });
  }
}

/**
 * Changes words like "example.com" in a text, so that email programs don’t turn them into links. Email addresses stay
 * as they are.
 */
export const withoutLinks = (text: string): string =>
  text.replace(/\S+/g, (word) => {
    const isEmailAddress = /^[^/@]+@[^/@]+$/.test(word);
    if (isEmailAddress) return word;

    const withoutSlashes = word.replace(/:?\/\//g, ' ');
    const dotInDomain = /(?<=[\p{L}\d-])\.(?=\p{L}{2})/gu;
    return withoutSlashes.replace(dotInDomain, '. ');
  });

/** A name without links and of limited length, because people can enter anything as their name. */
export const safeName = (name: string): string => withoutLinks(name).trim().slice(0, 60);

/**
 * The reader’s name for the greeting of a letter. If the sender isn’t signed in, only the first word is used.
 * Otherwise, a stranger could type a message in place of the name, and have it sent to anybody.
 */
export function greetingName({ userId }: Pick<Sender, 'userId'>, firstName: string): string {
  const name = safeName(firstName);
  const isSignedIn = !!userId;
  if (isSignedIn) return name;

  const [firstWord = ''] = name.split(/\s+/);
  return firstWord;
}

/** The club that sends a letter, and the person who sends it in the club’s name. */
export interface Sender {
  world: World;
  club: string;
  /** 0 if the sender isn’t signed in. */
  userId: number;
  /** The IP address of a visitor who writes to the club on its website. */
  visitorIpAddress?: string;
}

/** What every letter knows about its reader. */
export interface RecipientDetails {
  /** The reader’s first name. */
  name: string;
  /** The email address or phone number with which the reader signs in. */
  address: string;
  /** Whether the letter is about the reader, and not only about their children. */
  isForReader: boolean;
  /** The first names of the reader’s children whom the letter is about. */
  children: string[];
  /** The name of the club. */
  club: string;
}

export interface LetterOptions {
  /**
   * Whether the letter invites people into the club. Only such letters go to people who have never opened the club.
   */
  invites?: boolean;
  /** Whether people without an email address get a text message. */
  allowsTextMessages?: boolean;
  /** Leaves out readers who have turned off this kind of email. A child can’t turn it off for its guardians. */
  unlessStopped?: keyof MailStops;
  /** People who read the letters besides the members and their guardians, such as the person who pays for them. */
  otherReaderIds?: readonly number[];
}

/** Somebody who gets a letter from the club, for themselves or for their children. */
export class Recipient {
  readonly id: number;

  constructor(
    private readonly sender: Sender,
    private readonly account: Account,
    /** The members whom the letter is about: the reader, their children, or both. */
    readonly concernedUserIds: readonly number[],
    private readonly isOnlyInvited: boolean,
    private readonly allowsTextMessages = false,
  ) {
    this.id = account.userAccountId;
  }

  get dependantIds(): number[] {
    return this.concernedUserIds.filter((id) => id !== this.id);
  }

  /** The reader’s children whom the letter is about, and whether it is also about the reader. */
  get people(): Pick<RecipientDetails, 'isForReader' | 'children'> {
    const { world, club } = this.sender;
    return {
      isForReader: this.concernedUserIds.includes(this.id),
      children: this.dependantIds.map((id) => safeName(world.personIn(club, id)?.firstName ?? '')),
    };
  }

  /** Whether the reader has muted the app. Then reminders appear only within the app, and aren’t sent by email. */
  get hasMutedApp(): boolean {
    return (this.account.notificationSettings?.brivelSettings?.silent ?? -1) > 0;
  }

  /** Sends a letter by email or text message. Returns false if that isn’t possible. */
  send<Values extends object>(letter: LetterTemplate<Values & RecipientDetails>, values: Values): boolean {
    const { sender, account } = this;
    const { world, club } = sender;
    const record = world.clubs.get(club);
    const { email, mobiles, firstName } = account;
    const address = email || (this.allowsTextMessages && mobiles[0]?.number);
    if (!record || !address) return false;

    const isWithinLimit = letterQuotaOf(world).countLetter(sender, address, this.isOnlyInvited);
    if (!isWithinLimit) return false;

    const recipientDetails: RecipientDetails = {
      name: greetingName(sender, firstName),
      address,
      club: safeName(record.title),
      ...this.people,
    };
    const language = websiteLanguage(record);
    const { subject, text } = letter[language]({ ...values, ...recipientDetails });
    const warning = this.isOnlyInvited && warnOfClubWithSameName(world, record, address);
    const completeText = [warning, text].filter(Boolean).join('\n\n');
    if (email) {
      world.outbox.sendEmail(email, subject, completeText, record, sponsorsForEmails(world, record));
    } else {
      world.outbox.sendTextMessage(address, completeText);
    }
    return true;
  }

  /** Shows a notification in the reader’s app. */
  notify(name: string, news: NotificationContent): void {
    if (this.isOnlyInvited) return;

    const { id, dependantIds } = this;
    const { world, club, userId } = this.sender;
    const details = { ...news };
    if (dependantIds.length) {
      details.dependants = dependantIds;
    }
    const senderIds = userId ? [userId] : [];
    notificationsOf(world).add(id, club, name, senderIds, Date.now(), details);
  }
}

const sameNameWarnings: Record<Language, (club: string) => string> = {
  en: (club) =>
    `This isn’t the ${club} that you’re already in, but another club with the same name. If you don’t know who sent this, please don’t open the link.`,
  es: (club) =>
    `Este no es el ${club} en el que ya estás, sino otro club con el mismo nombre. Si no sabes quién lo envía, no abras el enlace.`,
};

/**
 * Returns a warning for somebody who is already in another club with this name. Anybody can create a club, and could
 * pretend to be theirs.
 */
function warnOfClubWithSameName(
  world: World,
  { club, title }: Pick<ClubRecord, 'club' | 'title'>,
  address: string,
): string | undefined {
  const reader = accountWithEmail(world, address.toLowerCase()) ?? accountWithNumber(world, address);
  const ownClub = world.clubsOf(reader?.userAccountId ?? 0).find((record) => {
    const member = world.membership(record.club, reader?.userAccountId ?? 0);
    const isOtherClub = record.club !== club && simplifiedText(record.title) === simplifiedText(title);
    return isOtherClub && !!member && hasOpenedClub(world, member);
  });
  return ownClub && sameNameWarnings[websiteLanguage(ownClub)](safeName(ownClub.title));
}

/** Whether a member has ever opened the club in the app. Before that, members get only invitations. */
export function hasOpenedClub(world: World, member: Member): boolean {
  const { club, userAccountId, detailsTypedByClub } = member;
  const lastActive = world.personIn(club, userAccountId)?.lastActive ?? -1;
  const hasUsedApp = lastActive >= 0;
  return hasUsedApp && !detailsTypedByClub;
}

/**
 * Finds the people who read a letter to some members: the members themselves, and the guardians of children. People who
 * have never opened the club in the app are left out, because anybody can create a club and add strangers to it.
 */
export function recipientsOf(
  sender: Sender,
  userIds: Iterable<number>,
  options: LetterOptions = {},
): Recipient[] {
  const { world, club } = sender;
  const { invites, allowsTextMessages, unlessStopped, otherReaderIds = [] } = options;
  const hasStopped = (userId: number) => !!unlessStopped && hasStoppedLetters(sender, userId, unlessStopped);

  const concernedIdsByReader = new Map<number, Set<number>>();
  for (const userId of userIds) {
    for (const readerId of [...readerIdsOf(sender, userId), ...otherReaderIds]) {
      const concernedIds = concernedIdsByReader.get(readerId) ?? new Set<number>();
      concernedIdsByReader.set(readerId, concernedIds.add(userId));
    }
  }

  return [...concernedIdsByReader].flatMap(([readerId, concernedIds]) => {
    const member = world.membership(club, readerId);
    const account = world.personIn(club, readerId);
    if (!member || !account || hasStopped(readerId)) return [];

    const isOnlyInvited = !hasOpenedClub(world, member);
    if (isOnlyInvited && !invites) return [];

    return new Recipient(sender, account, [...concernedIds], isOnlyInvited, allowsTextMessages);
  });
}

/** Whether a member has turned off a kind of email in their settings. */
function hasStoppedLetters({ world, club }: Sender, userId: number, kind: keyof MailStops): boolean {
  const addressId = world.membership(club, userId)?.addressId ?? 0;
  const stoppedAt = directoryOf(world).addresses.get(addressId)?.[kind] ?? -1;
  return stoppedAt > 0;
}

/**
 * The ids of the people who read a letter about a member: the member, and if the member is a child, also the guardians.
 */
function readerIdsOf({ world, club }: Sender, userId: number): number[] {
  const { guardianIds = [] } = world.membership(club, userId) ?? {};
  const record = world.familyRecordOf(club, userId);
  // An adult’s guardians are only people to call in an emergency, so they don’t get the adult’s letters.
  const isForGuardians = !!record && mayNeedGuardian(record);
  return isForGuardians ? [userId, ...guardianIds] : [userId];
}

/**
 * Sends a letter to some of the club’s members, and to the guardians of children. Returns the ids of the members about
 * whom a letter was sent.
 */
export function sendLetter<Values extends object>(
  sender: Sender,
  userIds: Iterable<number>,
  letter: LetterTemplate<Values & RecipientDetails>,
  values: Values,
  options?: LetterOptions,
): number[] {
  const recipients = recipientsOf(sender, userIds, options);
  const reachedRecipients = recipients.filter((recipient) => recipient.send(letter, values));
  const reachedIds = reachedRecipients.flatMap((recipient) => recipient.concernedUserIds);
  return [...new Set(reachedIds)];
}

/**
 * Sends a letter to an email address or phone number that somebody has typed. It may belong to a stranger, who gets
 * only a few letters a day. Returns false if too many letters were already sent to this address.
 */
export function sendLetterToAddress<Values extends object>(
  sender: Sender,
  address: string,
  language: Language,
  letter: LetterTemplate<Values>,
  values: Values,
  { isKnownAddress } = { isKnownAddress: false },
): boolean {
  const { world, club } = sender;
  if (!address) return false;

  const isWithinLimit = letterQuotaOf(world).countLetter(sender, address, !isKnownAddress);
  if (!isWithinLimit) return false;

  const letterText = letter[language](values);
  const isEmail = address.includes('@');
  if (isEmail) {
    const record = world.clubs.get(club);
    const sponsors = record && sponsorsForEmails(world, record);
    world.outbox.sendEmail(address, letterText.subject, letterText.text, record, sponsors);
  } else {
    world.outbox.sendMessage(address, letterText);
  }
  return true;
}

/** How many letters one sender may send to the same address in a day. */
const MAX_LETTERS_OF_SENDER = 200;

/** How many letters a stranger may receive in a day from all clubs together. */
const MAX_LETTERS_TO_STRANGER = 5;

/** Limits how many letters an address receives in a day. */
class LetterQuota {
  private readonly counts = new Map<string, { since: number; letters: number }>();

  /** Counts a letter to an address. Returns false if the address has already received too many. */
  countLetter({ club, userId, visitorIpAddress }: Sender, address: string, isStranger: boolean): boolean {
    // For strangers, the letters of all senders are counted together.
    const countedSender = isStranger ? 'all senders' : (visitorIpAddress ?? (userId || club));
    const maxLetters = isStranger ? MAX_LETTERS_TO_STRANGER : MAX_LETTERS_OF_SENDER;
    const key = `${countedSender} to ${address}`;
    const lastCount = this.counts.get(key);
    const isFromToday = !!lastCount && lastCount.since > Date.now() - DAY_MS;
    const count = isFromToday ? lastCount : { since: Date.now(), letters: 0 };
    this.counts.set(key, count);
    if (count.letters >= maxLetters) return false;

    count.letters++;
    return true;
  }
}

const letterQuotaOf = areaState(() => new LetterQuota());
