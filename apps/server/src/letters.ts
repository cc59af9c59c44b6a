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

/** The words of a letter. Without one of its languages it doesn't compile. */
export type LetterTemplate<Values = object> = Record<Language, (values: Values) => LetterText>;

/** What somebody wrote themselves goes out as it is. */
export const freeTextLetter: LetterTemplate<LetterText> = {
  en: (written) => written,
  es: (written) => written,
};

/** Days, times, amounts and lists of names, as a letter's language writes them. */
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

  /** "2 May 2031", or "Friday 2 May" for what is soon. */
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

/** Mail programs make links of what looks like one. Addresses for mail stay as they are. */
export const withoutLinks = (text: string): string =>
  text.replace(/\S+/g, (word) =>
    /^[^/@]+@[^/@]+$/.test(word)
      ? word
      : word.replace(/:?\/\//g, ' ').replace(/(?<=[\p{L}\d-])\.(?=\p{L}{2})/gu, '. '),
  );

/** Anybody may call themselves as they like. */
export const safeName = (name: string): string => withoutLinks(name).trim().slice(0, 60);

/** How a letter greets somebody. What nobody answers for is no place for a message: there it is one word. */
export const nameOf = ({ userId }: Pick<Sender, 'userId'>, firstName: string): string =>
  userId ? safeName(firstName) : (safeName(firstName).split(/\s+/)[0] ?? '');

/** Who writes: a club, and whoever does it in its name. */
export interface Sender {
  world: World;
  club: string;
  /** 0 for who isn't signed in. */
  userId: number;
  /** Of who writes on the club's website to whom the club has named there: their address on the net. */
  visitor?: string;
}

/** What a letter may say of whom it is for. */
export interface RecipientDetails {
  /** The first name of who reads it. */
  name: string;
  /** With which they sign in: an e-mail address or a phone number. */
  address: string;
  /** Whether it concerns them, and not only their children. */
  isForReader: boolean;
  /** The first names of the children for whom they read it. */
  children: string[];
  /** The title of the club. */
  club: string;
}

export interface Choice {
  /** It is about coming in: also to people who never opened the club, and for parents who still wait. */
  invites?: boolean;
  /** As a text message, too, to who has no e-mail address. */
  texts?: boolean;
  /** Leaves out who doesn't want this kind of mail, or not about a child. */
  unless?: keyof MailStops;
}

/** Somebody who reads what a club writes to them, and to the children for whom they answer. */
export class Recipient {
  readonly id: number;

  constructor(
    private readonly sender: Sender,
    private readonly account: Account,
    /** Whom of those to whom the club writes it concerns. */
    readonly people: readonly number[],
    private readonly invited: boolean,
    private readonly texts = false,
  ) {
    this.id = account.userAccountId;
  }

  get dependants(): number[] {
    return this.people.filter((id) => id !== this.id);
  }

  /** Reminders wait in the app until they open it. */
  get wantsFewer(): boolean {
    return (this.account.notificationSettings?.brivelSettings?.silent ?? -1) > 0;
  }

  /** False when it goes nowhere. */
  send<Values extends object>(letter: LetterTemplate<Values & RecipientDetails>, values: Values): boolean {
    const { sender, account, id, people, dependants } = this;
    const { world, club } = sender;
    const record = world.clubs.get(club);
    const { email, mobiles, firstName } = account;
    const address = email || (this.texts && mobiles[0]?.number);
    if (!record || !address || !postOf(world).takes(sender, address, this.invited)) return false;

    const addressed = {
      name: nameOf(sender, firstName),
      address,
      isForReader: people.includes(id),
      club: safeName(record.title),
      children: dependants.map((child) => safeName(world.personIn(club, child)?.firstName ?? '')),
    };
    const { subject, text } = letter[websiteLanguage(record)]({ ...values, ...addressed });
    if (email) {
      world.outbox.mail(email, subject, text, record, sponsorsInMail(world, record));
    } else {
      world.outbox.text(address, text);
    }
    return true;
  }

  /** Shows it among the notifications of their app. */
  notify(name: string, news: News): void {
    const { sender, id, dependants, invited } = this;
    const { world, club, userId } = sender;
    if (invited) return;
    const about = { ...news, ...(dependants.length && { dependants }) };
    notificationsOf(world).add(id, club, name, userId ? [userId] : [], Date.now(), about);
  }
}

/** Whoever never did reads nothing but an invitation. */
export const hasOpened = (world: World, { club, userAccountId, entered }: Member): boolean =>
  !entered && (world.personIn(club, userAccountId)?.lastActive ?? -1) >= 0;

/**
 * Who reads what a club writes to some of its people: themselves, and for children those who answer for them. Anybody can
 * make a club and enter anybody there, so who never opened this one is left out.
 */
export function recipientsOf(
  sender: Sender,
  people: Iterable<number>,
  { invites, texts, unless }: Choice = {},
): Recipient[] {
  const { world, club } = sender;
  const { addresses } = directoryOf(world);
  const isUnwanted = (id: number) =>
    !!unless && (addresses.get(world.membership(club, id)?.addressId ?? 0)?.[unless] ?? -1) > 0;
  const concerned = new Map<number, Set<number>>();
  for (const id of people) {
    if (isUnwanted(id)) continue;
    const { guardianIds = [], waiting } = world.membership(club, id) ?? {};
    const record = world.familyRecordOf(club, id);
    // Adults may name somebody to be called, who reads nothing in their place.
    const guardians = record && isGuarded(record) ? guardianIds : [];
    for (const reader of [id, ...guardians]) {
      // Who waits to be let in hears of nobody who is in.
      if (world.membership(club, reader)?.waiting && !waiting && !invites) continue;
      concerned.set(reader, (concerned.get(reader) ?? new Set()).add(id));
    }
  }
  return [...concerned].flatMap(([id, about]) => {
    const member = world.membership(club, id);
    const account = world.personIn(club, id);
    if (!member || !account || isUnwanted(id)) return [];
    const isInvited = !hasOpened(world, member);
    return isInvited && !invites ? [] : new Recipient(sender, account, [...about], isInvited, texts);
  });
}

/** Writes one letter to some of a club's people, and answers whom of them it reaches. */
export function sendLetter<Values extends object>(
  sender: Sender,
  people: Iterable<number>,
  letter: LetterTemplate<Values & RecipientDetails>,
  values: Values,
  choice?: Choice,
): number[] {
  const reached = recipientsOf(sender, people, choice).filter((reader) => reader.send(letter, values));
  return [...new Set(reached.flatMap((reader) => reader.people))];
}

/**
 * Writes to an address or number that somebody typed. It may be anybody's, unless it `isKnown`. False when it had enough of
 * it.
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
  if (!address || !postOf(world).takes(sender, address, !isKnown)) return false;

  const written = letter[language](values);
  const record = world.clubs.get(club);
  if (!address.includes('@')) {
    world.outbox.send(address, written);
  } else {
    const { subject, text } = written;
    world.outbox.mail(address, subject, text, record, record && sponsorsInMail(world, record));
  }
  return true;
}

/** How many letters an address gets in a day. */
const limits = { ofOneSender: 200, ofClubsNeverOpened: 5 };

class Post {
  private readonly counts = new Map<string, { since: number; letters: number }>();

  takes({ club, userId, visitor }: Sender, address: string, isStranger: boolean): boolean {
    const sender = isStranger ? '' : (visitor ?? (userId || club));
    const most = isStranger ? limits.ofClubsNeverOpened : limits.ofOneSender;
    const key = `${sender} to ${address}`;
    const known = this.counts.get(key);
    const count = known && known.since > Date.now() - DAY_MS ? known : { since: Date.now(), letters: 0 };
    this.counts.set(key, count);
    if (count.letters >= most) return false;

    count.letters++;
    return true;
  }
}

const postOf = areaState(() => new Post());
