import { firstCaptionLine } from '@common/media';
import { fullName } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { Notification, NotificationEvent } from '@common/wire/newsfeed';

/** A translation key with its values, or a text that somebody wrote. */
export interface Sentence {
  key?: string;
  values?: Record<string, unknown>;
  text?: string;
}

/** What `sentenceOf()` needs from the app to word a notification. */
export interface Wording {
  labels: readonly Pick<ContactLabel, 'contactLabelId' | 'name'>[];
  club: { title: string; currency: string };
  formatMoney: (amount: number, currency: string) => string;
  /** For example " at 14:05 on Mar 3rd" */
  formatDate: (event: NotificationEvent) => string;
  /** For example "3 others" */
  othersText: (count: number) => string;
  /** For example " and 3 more", for events */
  moreText: (count: number) => string;
  /** For example "Ann, Ben & Cat" */
  joinNames: (names: string[]) => string;
  hasText: (key: string, values?: object) => boolean;
}

const SENTENCES = 'notifications.sentences.';

export function sentenceOf(not: Notification, wording: Wording): Sentence {
  const { interactionType, contentType } = not;
  const { name: interaction } = interactionType;
  const people = namedPeople(not);
  const [first] = people;
  const who = { name: first?.fullName ?? '', count: people.length };
  /** The server may send interactions that this version of the app has no text for. */
  const known = (key: string, values: object, other: string): Sentence => ({
    key: wording.hasText(key, values) ? key : other,
    values: { ...values },
  });

  if (not.waitingRoomUsers || not.unallocatedUsers) {
    const key = `${SENTENCES}${not.waitingRoomUsers ? 'waitingRoom' : 'unallocated'}`;
    return { key, values: { people: peopleText(people, wording), count: people.length } };
  }
  if (not.vimblyPost) {
    const caption = firstCaptionLine(not.vimblyPost.generatedClubMedia?.caption) || 'no caption';
    return known(`${SENTENCES}clubMedia.${interaction}`, { caption }, `${SENTENCES}clubMedia.created`);
  }
  if (not.clubMedia) return { key: `${SENTENCES}media.${not.clubMedia.bgRemoved ? 'bgRemoved' : 'created'}` };
  if (interaction === 'reported' && not.comment) return { key: `${SENTENCES}reportedComment`, values: who };
  if (interaction === 'discussed' && not.comment) return { key: `${SENTENCES}discussed`, values: who };
  if (not.interactionData) {
    const total = wording.formatMoney(not.interactionData.totalRaised ?? 0, wording.club.currency);
    return { key: `${SENTENCES}fundraisingThankYou`, values: { total, club: wording.club.title } };
  }
  if (not.websiteFeature) {
    const { contentType: feature, title } = not.websiteFeature;
    if (!who.name) return {};
    return known(
      `${SENTENCES}websiteFeatureRequest.${feature}`,
      { title, ...who },
      `${SENTENCES}websiteFeatureRequest.other`,
    );
  }
  if (not.goCardlessMandate) {
    const key = `${SENTENCES}goCardLess.${interaction}`;
    return {
      key: wording.hasText(key) ? key : `${SENTENCES}goCardLess.other`,
      text: paymentDescription(not.goCardlessMandate.details),
    };
  }
  if (contentType === 'AutoPayStatement') return { key: `${SENTENCES}autoPayStatement` };
  if (not.contactLabel) {
    const kind = not.contactLabel.displayTeam ? 'team' : 'group';
    return known(
      `${SENTENCES}${interaction}.${kind}`,
      { label: not.contactLabel.name, ...who },
      `${SENTENCES}added.${kind}`,
    );
  }
  if (not.directMessage) return { text: not.directMessage.message };

  const [event, ...series] = not.eventFixtures ?? [];
  const something = { key: `${SENTENCES}${who.name ? 'somebody' : 'something'}`, values: who };
  if (event) {
    const { formatDate, moreText } = wording;
    const when = series.length
      ? (one: NotificationEvent) => formatDate(one) + moreText(series.length)
      : formatDate;
    const words = { ...wording, when };
    const sentence = eventSentence(event, interaction, who, peopleText(people, wording), words);
    return !sentence.key || wording.hasText(sentence.key, sentence.values) ? sentence : something;
  }
  if (not.forwardedEmail) {
    // An email to the club may come from an unknown sender, or have no subject.
    const receivedKind = who.name ? 'received' : 'unnamed';
    const kind = interaction === 'reported' ? 'reported' : receivedKind;
    return { key: `${SENTENCES}forwardedEmail.${kind}`, values: who, text: not.forwardedEmail.subject };
  }
  if (not.stripeInvoice) {
    const { amount, currency, paidTimestamp } = not.stripeInvoice;
    const unpaidKind = interaction === 'overdue' ? 'Overdue' : 'Requested';
    const kind = paidTimestamp > -1 ? 'Made' : unpaidKind;
    return { key: `notifications.payment${kind}`, text: wording.formatMoney(amount, currency) };
  }
  if (not.pushCampaign) return { text: not.pushCampaign.messageReplaced ?? not.pushCampaign.message };
  if (contentType === 'DravoVoucher') {
    const key = `${SENTENCES}${interaction === 'added' ? 'clubAdded' : 'clubInvite'}`;
    return { key, values: { club: not.dravoVoucher?.title ?? '', ...who } };
  }
  return something;
}

function eventSentence(
  event: NotificationEvent,
  interaction: string,
  who: { name: string; count: number },
  people: string,
  { labels, formatDate, when }: Wording & { when: Wording['formatDate'] },
): Sentence {
  const { eventType, notificationText, contactLabelIds, movedFrom } = event;
  const isMatch = eventType === 'Fixture';
  // If the event is for several groups, leave out the group's name, because the reader may not belong to the first one.
  const isForSeveral = !isMatch && contactLabelIds.length > 1;
  const title = isForSeveral
    ? event.title
    : `${getFirstNamedTeam(contactLabelIds[0], labels)} ${event.title}`;
  if (/^(first|final)Prompt/.test(interaction))
    return { key: `${SENTENCES}${eventType}.${interaction}`, values: { title, date: when(event) } };
  if (interaction === 'posted' || interaction === 'edited') {
    if (notificationText) return { text: notificationText };
    const kind = interaction === 'posted' && isMatch ? 'newFixture' : eventType;
    const named = interaction === 'edited' && !isMatch ? event.title : title;
    if (movedFrom) {
      const before = formatDate({ ...event, ...movedFrom });
      return { key: `${SENTENCES}moved`, values: { title: named, before, date: when(event) } };
    }
    return { key: `${SENTENCES}${interaction}.${kind}`, values: { title: named, date: when(event), ...who } };
  }
  if (isMatch) return { key: `${SENTENCES}${interaction}`, values: { title, ...who } };

  const values = { date: formatDate(event), title: event.title, people, count: who.count };
  return { key: `${SENTENCES}${interaction}${eventType}`, values };
}

/** Returns the team's name, or a space if the team is unknown. */
export function getFirstNamedTeam(id: number | undefined, labels: Wording['labels']): string {
  return labels.find(({ contactLabelId }) => contactLabelId === id)?.name ?? ' ';
}

/** Puts the person's name into the message. Replaces only the first placeholder. */
export const messageMerge = (message: string, firstName: string) =>
  message.replace('|!firstName!|', () => firstName);

interface NamedPerson {
  firstName: string;
  fullName: string;
}

export function namedPeople({
  interactionUsers = [],
}: Pick<Notification, 'interactionUsers'>): NamedPerson[] {
  return interactionUsers.map((entry) =>
    'userAccount' in entry ? entry.userAccount : { firstName: entry.firstName, fullName: fullName(entry) },
  );
}

/** English lists end with "&". Other languages use their own rules: Spanish writes "Ana e Iker" instead of "y". */
export function joinNames(names: string[], locale: string): string {
  if (!locale.startsWith('en')) return new Intl.ListFormat(locale).format(names);
  return [names.slice(0, -1).join(', '), ...names.slice(-1)].filter(Boolean).join(' & ');
}

/** For example "Ann, Ben & 3 others" */
export function peopleText(
  people: readonly NamedPerson[],
  { othersText, joinNames }: Pick<Wording, 'othersText' | 'joinNames'>,
): string {
  const [one, two, three] = people;
  if (!one || !two) return one?.fullName ?? '';
  const rest = people.length > 3 ? othersText(people.length - 2) : three?.firstName;
  return joinNames([one.firstName, two.firstName, ...(rest ? [rest] : [])]);
}

/** The bank's description of a payment, which may be a translation key. Undefined if the details can't be parsed. */
function paymentDescription(details: string): string | undefined {
  try {
    const { description: text } = JSON.parse(details) as { description?: unknown };
    return typeof text === 'string' ? text : undefined;
  } catch {
    return undefined;
  }
}
