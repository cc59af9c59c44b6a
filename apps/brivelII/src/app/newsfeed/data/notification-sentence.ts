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
  money: (amount: number, currency: string) => string;
  /** For example " at 14:05 on Mar 3rd" */
  date: (event: NotificationEvent) => string;
  /** For example "3 others" */
  others: (count: number) => string;
  /** For example " and 3 more", for events */
  more: (count: number) => string;
  /** For example "Ann, Ben & Cat" */
  list: (names: string[]) => string;
  has: (key: string, values?: object) => boolean;
}

const S = 'notifications.sentences.';

export function sentenceOf(not: Notification, wording: Wording): Sentence {
  const { interactionType, contentType } = not;
  const { name: interaction } = interactionType;
  const people = peopleOf(not);
  const [first] = people;
  const who = { name: first?.fullName ?? '', count: people.length };
  /** The server may send interactions that this version of the app has no text for. */
  const known = (key: string, values: object, other: string): Sentence => ({
    key: wording.has(key, values) ? key : other,
    values: { ...values },
  });

  if (not.waitingRoomUsers || not.unallocatedUsers) {
    const key = `${S}${not.waitingRoomUsers ? 'waitingRoom' : 'unallocated'}`;
    return { key, values: { people: peopleText(people, wording), count: people.length } };
  }
  if (not.vimblyPost) {
    const caption = firstCaptionLine(not.vimblyPost.generatedClubMedia?.caption) || 'no caption';
    return known(`${S}clubMedia.${interaction}`, { caption }, `${S}clubMedia.created`);
  }
  if (not.clubMedia) return { key: `${S}media.${not.clubMedia.bgRemoved ? 'bgRemoved' : 'created'}` };
  if (interaction === 'reported' && not.comment) return { key: `${S}reportedComment`, values: who };
  if (interaction === 'discussed' && not.comment) return { key: `${S}discussed`, values: who };
  if (not.interactionData) {
    const total = wording.money(not.interactionData.totalRaised ?? 0, wording.club.currency);
    return { key: `${S}fundraisingThankYou`, values: { total, club: wording.club.title } };
  }
  if (not.websiteFeature) {
    const { contentType: feature, title } = not.websiteFeature;
    if (!who.name) return {};
    return known(
      `${S}websiteFeatureRequest.${feature}`,
      { title, ...who },
      `${S}websiteFeatureRequest.other`,
    );
  }
  if (not.goCardlessMandate) {
    const key = `${S}goCardLess.${interaction}`;
    return {
      key: wording.has(key) ? key : `${S}goCardLess.other`,
      text: description(not.goCardlessMandate.details),
    };
  }
  if (contentType === 'AutoPayStatement') return { key: `${S}autoPayStatement` };
  if (not.contactLabel) {
    const kind = not.contactLabel.displayTeam ? 'team' : 'group';
    return known(`${S}${interaction}.${kind}`, { label: not.contactLabel.name, ...who }, `${S}added.${kind}`);
  }
  if (not.directMessage) return { text: not.directMessage.message };

  const [event, ...series] = not.eventFixtures ?? [];
  const something = { key: `${S}${who.name ? 'somebody' : 'something'}`, values: who };
  if (event) {
    const { date, more } = wording;
    const when = series.length ? (one: NotificationEvent) => date(one) + more(series.length) : date;
    const words = { ...wording, when };
    const sentence = eventSentence(event, interaction, who, peopleText(people, wording), words);
    return !sentence.key || wording.has(sentence.key, sentence.values) ? sentence : something;
  }
  if (not.forwardedEmail) {
    // An email to the club may come from an unknown sender, or have no subject.
    const receivedKind = who.name ? 'received' : 'unnamed';
    const kind = interaction === 'reported' ? 'reported' : receivedKind;
    return { key: `${S}forwardedEmail.${kind}`, values: who, text: not.forwardedEmail.subject };
  }
  if (not.stripeInvoice) {
    const { amount, currency, paidTimestamp } = not.stripeInvoice;
    const unpaidKind = interaction === 'overdue' ? 'Overdue' : 'Requested';
    const kind = paidTimestamp > -1 ? 'Made' : unpaidKind;
    return { key: `notifications.payment${kind}`, text: wording.money(amount, currency) };
  }
  if (not.pushCampaign) return { text: not.pushCampaign.messageReplaced ?? not.pushCampaign.message };
  if (contentType === 'DravoVoucher') {
    const key = `${S}${interaction === 'added' ? 'clubAdded' : 'clubInvite'}`;
    return { key, values: { club: not.dravoVoucher?.title ?? '', ...who } };
  }
  return something;
}

function eventSentence(
  event: NotificationEvent,
  interaction: string,
  who: { name: string; count: number },
  people: string,
  { labels, date, when }: Wording & { when: Wording['date'] },
): Sentence {
  const { eventType, notificationText, contactLabelIds, movedFrom } = event;
  const isMatch = eventType === 'Fixture';
  // If the event is for several groups, leave out the group's name, because the reader may not belong to the first one.
  const isForSeveral = !isMatch && contactLabelIds.length > 1;
  const title = isForSeveral
    ? event.title
    : `${getFirstNamedTeam(contactLabelIds[0], labels)} ${event.title}`;
  if (/^(first|final)Prompt/.test(interaction))
    return { key: `${S}${eventType}.${interaction}`, values: { title, date: when(event) } };
  if (interaction === 'posted' || interaction === 'edited') {
    if (notificationText) return { text: notificationText };
    const kind = interaction === 'posted' && isMatch ? 'newFixture' : eventType;
    const named = interaction === 'edited' && !isMatch ? event.title : title;
    if (movedFrom) {
      const before = date({ ...event, ...movedFrom });
      return { key: `${S}moved`, values: { title: named, before, date: when(event) } };
    }
    return { key: `${S}${interaction}.${kind}`, values: { title: named, date: when(event), ...who } };
  }
  if (isMatch) return { key: `${S}${interaction}`, values: { title, ...who } };

  const values = { date: date(event), title: event.title, people, count: who.count };
  return { key: `${S}${interaction}${eventType}`, values };
}

/** Returns the team's name, or a space if the team is unknown. */
export function getFirstNamedTeam(id: number | undefined, labels: Wording['labels']): string {
  return labels.find(({ contactLabelId }) => contactLabelId === id)?.name ?? ' ';
}

/** Puts the person's name into the message. Replaces only the first placeholder. */
export const messageMerge = (message: string, firstName: string) =>
  message.replace('|!firstName!|', () => firstName);

interface Named {
  firstName: string;
  fullName: string;
}

export function peopleOf({ interactionUsers = [] }: Pick<Notification, 'interactionUsers'>): Named[] {
  return interactionUsers.map((entry) =>
    'userAccount' in entry ? entry.userAccount : { firstName: entry.firstName, fullName: fullName(entry) },
  );
}

/** English lists end with "&". Other languages use their own rules: Spanish writes "Ana e Iker" instead of "y". */
export function listOf(names: string[], locale: string): string {
  if (!locale.startsWith('en')) return new Intl.ListFormat(locale).format(names);
  return [names.slice(0, -1).join(', '), ...names.slice(-1)].filter(Boolean).join(' & ');
}

/** For example "Ann, Ben & 3 others" */
export function peopleText(
  people: readonly Named[],
  { others, list }: Pick<Wording, 'others' | 'list'>,
): string {
  const [one, two, three] = people;
  if (!one || !two) return one?.fullName ?? '';
  const rest = people.length > 3 ? others(people.length - 2) : three?.firstName;
  return list([one.firstName, two.firstName, ...(rest ? [rest] : [])]);
}

/** The bank's description of a payment, which may be a translation key. Undefined if the details can't be parsed. */
function description(details: string): string | undefined {
  try {
    const { description: text } = JSON.parse(details) as { description?: unknown };
    return typeof text === 'string' ? text : undefined;
  } catch {
    return undefined;
  }
}
