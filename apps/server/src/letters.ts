import { websiteLanguage } from '@common/site-pages';
import { DAY_MS } from '@common/time';
import type { MailStops } from '@common/wire/manage-club';
import type { ClubRecord } from '@common/wire/session';
import { DateTime } from 'luxon';
import { directoryOf } from './contacts/state';
import { type News, notificationsOf } from './newsfeed/notifications';
import { isGuarded } from './sign-up/accounts';
import { sponsorsInMail } from './website/mail-sponsors';
import { type Account, areaState, type Member, type World } from './world';

export type Language = ReturnType<typeof websiteLanguage>;

export interface LetterText {
  subject: string;
  text: string;
}

/** The words of a letter in each language. The compiler reports a missing language. */
export type LetterTemplate<Values = object> = Record<Language, (values: Values) => LetterText>;

/** A letter that somebody wrote themselves. It isn’t translated. */
export const freeTextLetter: LetterTemplate<LetterText> = {
  en: (written) => written,
  es: (written) => written,
};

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

  /** Returns "2 May 2031", or with another choice of `parts` "Friday 2 May" or both. */
  day(time: number, parts: 'date' | 'weekday' | 'full' = 'date'): string {
    return this.at(time).toLocaleString({
      ...(parts !== 'date' && { weekday: 'long' }),
      ...(parts !== 'weekday' && { year: 'numeric' }),
      day: 'numeric',
      month: 'long',
    });
  }

  time(time: number): string {
    return this.at(time).toFormat('HH:mm');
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

  private at(time: number) {
    return DateTime.fromMillis(time, { zone: this.zone, locale: this.locale });
  }
}

/**
 * Changes text so that email programs don’t turn words like "example.com" into links. Email addresses stay as they are.
 */
export const withoutLinks = (text: string): string =>
  text.replace(/\S+/g, (word) =>
    /^[^/@]+@[^/@]+$/.test(word)
      ? word
      : word.replace(/:?\/\//g, ' ').replace(/(?<=[\p{L}\d-])\.(?=\p{L}{2})/gu, '. '),
  );

/** A name without links and of limited length, because people can enter anything as their name. */
export const safeName = (name: string): string => withoutLinks(name).trim().slice(0, 60);

/**
 * The name in a letter’s greeting. If the sender isn’t signed in, it is only one word, so that nobody can send a
 * message in it.
 */
export const greetingName = ({ userId }: Pick<Sender, 'userId'>, firstName: string): string =>
  userId ? safeName(firstName) : (safeName(firstName).split(/\s+/)[0] ?? '');

/** The club that writes a letter, and the person who does so in its name. */
export interface Sender {
  world: World;
  club: string;
  /** 0 if the sender isn’t signed in. */
  userId: number;
  /** The network address of a visitor who writes from the club’s website to somebody named there. */
  visitorIpAddress?: string;
}

/** What a letter may say about its reader. */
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
   * Whether the letter invites people into the club. Then it also goes to people who have never opened the club, and to
   * parents who are still waiting.
   */
  invites?: boolean;
  /** Whether people without an email address get a text message. */
  allowsTextMessages?: boolean;
  /** Leaves out members who have turned off this kind of email. */
  unlessStopped?: keyof MailStops;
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

  /** Whether the person has muted the app, so that reminders only appear there. */
  get hasMutedApp(): boolean {
    return (this.account.notificationSettings?.brivelSettings?.silent ?? -1) > 0;
  }

  /** Sends a letter by email or text message. Returns false if that isn’t possible. */
  send<Values extends object>(letter: LetterTemplate<Values & RecipientDetails>, values: Values): boolean {
    const { sender, account, id, concernedUserIds, dependantIds } = this;
    const { world, club } = sender;
    const record = world.clubs.get(club);
    const { email, mobiles, firstName } = account;
    const address = email || (this.allowsTextMessages && mobiles[0]?.number);
    if (!record || !address || !letterQuotaOf(world).useOne(sender, address, this.isOnlyInvited))
      return false;

    const addressed = {
      name: greetingName(sender, firstName),
      address,
      isForReader: concernedUserIds.includes(id),
      club: safeName(record.title),
      children: dependantIds.map((child) => safeName(world.personIn(club, child)?.firstName ?? '')),
    };
    const { subject, text } = letter[websiteLanguage(record)]({ ...values, ...addressed });
    if (email) {
      world.outbox.sendEmail(email, subject, text, record, sponsorsInMail(world, record));
    } else {
      world.outbox.sendTextMessage(address, text);
    }
    return true;
  }

  /** Shows a notification in the reader’s app. */
  notify(name: string, news: News): void {
    const { sender, id, dependantIds, isOnlyInvited } = this;
    const { world, club, userId } = sender;
    if (isOnlyInvited) return;
    const about = { ...news, ...(dependantIds.length && { dependants: dependantIds }) };
    notificationsOf(world).add(id, club, name, userId ? [userId] : [], Date.now(), about);
  }
}

/** Whether a member has ever opened the club. Until then, they only get invitations. */
export const hasOpenedClub = (world: World, { club, userAccountId, detailsTypedByClub }: Member): boolean =>
  !detailsTypedByClub && (world.personIn(club, userAccountId)?.lastActive ?? -1) >= 0;

/**
 * Finds the people who read a letter to some members: the members themselves, and the guardians of children. People who
 * have never opened the club are left out, because anybody can create a club and enter strangers.
 */
export function recipientsOf(
  sender: Sender,
  userIds: Iterable<number>,
  { invites, allowsTextMessages, unlessStopped }: LetterOptions = {},
): Recipient[] {
  const { world, club } = sender;
  const { addresses } = directoryOf(world);
  const isUnwanted = (id: number) =>
    !!unlessStopped && (addresses.get(world.membership(club, id)?.addressId ?? 0)?.[unlessStopped] ?? -1) > 0;
  const concerned = new Map<number, Set<number>>();
  for (const id of userIds) {
    if (isUnwanted(id)) continue;
    const { guardianIds = [], waiting } = world.membership(club, id) ?? {};
    const record = world.familyRecordOf(club, id);
    // An adult’s guardians are only people to call in an emergency, so they don’t get the adult’s letters.
    const guardians = record && isGuarded(record) ? guardianIds : [];
    for (const reader of [id, ...guardians]) {
      // People who are still waiting to be accepted learn nothing about accepted members.
      if (world.membership(club, reader)?.waiting && !waiting && !invites) continue;
      concerned.set(reader, (concerned.get(reader) ?? new Set()).add(id));
    }
  }
  return [...concerned].flatMap(([id, about]) => {
    const member = world.membership(club, id);
    const account = world.personIn(club, id);
    if (!member || !account || isUnwanted(id)) return [];
    const isInvited = !hasOpenedClub(world, member);
    return isInvited && !invites
      ? []
      : new Recipient(sender, account, [...about], isInvited, allowsTextMessages);
  });
}

/**
 * Sends a letter to some of the club’s members. Returns the members whom it reached, themselves or through a guardian.
 */
export function sendLetter<Values extends object>(
  sender: Sender,
  userIds: Iterable<number>,
  letter: LetterTemplate<Values & RecipientDetails>,
  values: Values,
  options?: LetterOptions,
): number[] {
  const reached = recipientsOf(sender, userIds, options).filter((reader) => reader.send(letter, values));
  return [...new Set(reached.flatMap((reader) => reader.concernedUserIds))];
}

/**
 * Sends a letter to an address or number that somebody typed. Unless it `isKnown`, it may belong to a stranger. Returns
 * false if it has already received too many letters today.
 */
export function sendLetterToAddress<Values extends object>(
  sender: Sender,
  address: string,
  language: Language,
  letter: LetterTemplate<Values>,
  values: Values,
  isKnown = false,
): boolean {
  const { world, club } = sender;
  if (!address || !letterQuotaOf(world).useOne(sender, address, !isKnown)) return false;

  const written = letter[language](values);
  const record = world.clubs.get(club);
  if (!address.includes('@')) {
    world.outbox.sendMessage(address, written);
  } else {
    const { subject, text } = written;
    world.outbox.sendEmail(address, subject, text, record, record && sponsorsInMail(world, record));
  }
  return true;
}

/** How many letters an address may receive in a day. */
const MAX_LETTERS_PER_DAY = { ofOneSender: 200, ofClubsNeverOpened: 5 };

class LetterQuota {
  private readonly counts = new Map<string, { since: number; letters: number }>();

  useOne({ club, userId, visitorIpAddress }: Sender, address: string, isStranger: boolean): boolean {
    const sender = isStranger ? '' : (visitorIpAddress ?? (userId || club));
    const most = isStranger ? MAX_LETTERS_PER_DAY.ofClubsNeverOpened : MAX_LETTERS_PER_DAY.ofOneSender;
    const key = `${sender} to ${address}`;
    const known = this.counts.get(key);
    const count = known && known.since > Date.now() - DAY_MS ? known : { since: Date.now(), letters: 0 };
    this.counts.set(key, count);
    if (count.letters >= most) return false;

    count.letters++;
    return true;
  }
}

const letterQuotaOf = areaState(() => new LetterQuota());
