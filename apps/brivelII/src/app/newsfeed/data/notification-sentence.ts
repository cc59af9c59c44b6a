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

/** The first person whom a notification names, and how many people it is about. */
interface Who {
  name: string;
  count: number;
}

/** Describes what has happened, as a text that is shown in the list of notifications. */
export function sentenceOf(notification: Notification, wording: Wording): Sentence {
  const { contentType, interactionType, vimblyPost, clubMedia, comment, pushCampaign } = notification;
  const interaction = interactionType.name;
  const people = namedPeople(notification);
  const who: Who = { name: people[0]?.fullName ?? '', count: people.length };
  const peopleNames = peopleText(people, wording);

  if (notification.waitingRoomUsers || notification.unallocatedUsers) {
    const key = notification.waitingRoomUsers ? 'waitingRoom' : 'unallocated';
    return { key: SENTENCES + key, values: { people: peopleNames, count: people.length } };
  }
  if (vimblyPost) {
    const caption = firstCaptionLine(vimblyPost.generatedClubMedia?.caption) || 'no caption';
    return firstExistingText([`clubMedia.${interaction}`, 'clubMedia.created'], { caption }, wording);
  }
  if (clubMedia) return { key: `${SENTENCES}media.${clubMedia.bgRemoved ? 'bgRemoved' : 'created'}` };
  if (comment && interaction === 'reported')
    return { key: `${SENTENCES}reportedComment`, values: { ...who } };
  if (comment && interaction === 'discussed') return { key: `${SENTENCES}discussed`, values: { ...who } };
  if (notification.interactionData) return fundraisingSentence(notification.interactionData, wording);
  if (notification.websiteFeature) return featureSentence(notification.websiteFeature, who, wording);
  if (notification.goCardlessMandate) {
    return directDebitSentence(notification.goCardlessMandate, interaction, wording);
  }
  if (contentType === 'AutoPayStatement') {
    const isDisputeSettled = interaction === 'resolved';
    return { key: SENTENCES + (isDisputeSettled ? 'autoPaySettled' : 'autoPayStatement') };
  }
  if (notification.contactLabel) {
    return teamSentence(notification.contactLabel, interaction, who, wording);
  }
  if (notification.directMessage) return { text: notification.directMessage.message };
  if (notification.eventFixtures?.length) {
    const sentence = eventSentence(notification, who, peopleNames, wording);
    const hasSentence = !sentence.key || wording.hasText(sentence.key, sentence.values);
    return hasSentence ? sentence : generalSentence(who);
  }
  if (notification.forwardedEmail) return emailSentence(notification.forwardedEmail, interaction, who);
  if (notification.stripeInvoice) return invoiceSentence(notification.stripeInvoice, interaction, wording);
  if (pushCampaign) return { text: pushCampaign.messageReplaced ?? pushCampaign.message };
  if (contentType === 'DravoVoucher') {
    const key = interaction === 'added' ? 'clubAdded' : 'clubInvite';
    return { key: SENTENCES + key, values: { club: notification.dravoVoucher?.title ?? '', ...who } };
  }
  return generalSentence(who);
}

/** Says only that something has happened, for notifications that this version of the app doesn't know. */
const generalSentence = (who: Who): Sentence => ({
  key: `${SENTENCES}${who.name ? 'somebody' : 'something'}`,
  values: { ...who },
});

/** The server may send interactions that this version of the app has no text for. Then the second key is used. */
function firstExistingText(
  [key, fallbackKey]: [string, string],
  values: Record<string, unknown>,
  wording: Wording,
): Sentence {
  const hasText = wording.hasText(SENTENCES + key, values);
  return { key: SENTENCES + (hasText ? key : fallbackKey), values };
}

function fundraisingSentence({ totalRaised = 0 }: { totalRaised?: number }, wording: Wording): Sentence {
  const { title, currency } = wording.club;
  const total = wording.formatMoney(totalRaised, currency);
  return { key: `${SENTENCES}fundraisingThankYou`, values: { total, club: title } };
}

/** A member would like to see something on the club's website, such as an article. */
function featureSentence(
  { contentType, title }: { contentType: string; title: string },
  who: Who,
  wording: Wording,
): Sentence {
  if (!who.name) return {};

  const keys: [string, string] = [`websiteFeatureRequest.${contentType}`, 'websiteFeatureRequest.other'];
  return firstExistingText(keys, { title, ...who }, wording);
}

function directDebitSentence(
  { details }: { details: string },
  interaction: string,
  wording: Wording,
): Sentence {
  const key = `${SENTENCES}goCardLess.${interaction}`;
  return {
    key: wording.hasText(key) ? key : `${SENTENCES}goCardLess.other`,
    text: paymentDescription(details),
  };
}

function teamSentence(
  { name: label, displayTeam, formerTeam }: NonNullable<Notification['contactLabel']>,
  interaction: string,
  who: Who,
  wording: Wording,
): Sentence {
  const kind = displayTeam ? 'team' : 'group';
  return firstExistingText(
    [`${interaction}.${kind}`, `added.${kind}`],
    { label, formerTeam, ...who },
    wording,
  );
}

function emailSentence({ subject }: { subject: string }, interaction: string, who: Who): Sentence {
  // An email to the club may come from an unknown sender, or have no subject.
  const receivedKind = who.name ? 'received' : 'unnamed';
  const kind = interaction === 'reported' ? 'reported' : receivedKind;
  return { key: `${SENTENCES}forwardedEmail.${kind}`, values: { ...who }, text: subject };
}

function invoiceSentence(
  { amount, currency, paidTimestamp, isSuggestedDonation }: NonNullable<Notification['stripeInvoice']>,
  interaction: string,
  wording: Wording,
): Sentence {
  const isPaid = paidTimestamp > -1;
  const requestKind = isSuggestedDonation ? 'Suggested' : 'Requested';
  const unpaidKind = interaction === 'overdue' ? 'Overdue' : requestKind;
  const kind = isPaid ? 'Made' : unpaidKind;
  return { key: `notifications.payment${kind}`, text: wording.formatMoney(amount, currency) };
}

/** Describes a notification about an event, or about several events of a series. */
function eventSentence(
  { eventFixtures = [], interactionType: { name: interaction } }: Notification,
  who: Who,
  people: string,
  wording: Wording,
): Sentence {
  const [event, ...otherEvents] = eventFixtures;
  if (!event) return generalSentence(who);

  const { eventType } = event;
  const title = titleWithTeam(event, wording);
  const firstDate = wording.formatDate(event);
  const date = otherEvents.length ? firstDate + wording.moreText(otherEvents.length) : firstDate;
  const isPrompt = /^(first|final)Prompt/.test(interaction);
  if (isPrompt) return { key: `${SENTENCES}${eventType}.${interaction}`, values: { title, date } };
  if (interaction === 'posted' || interaction === 'edited') {
    return changedEventSentence(event, interaction, { title, date, ...who }, wording);
  }
  if (eventType === 'Fixture') return { key: SENTENCES + interaction, values: { title, ...who } };

  const values = { date: firstDate, title: event.title, people, count: who.count };
  return { key: `${SENTENCES}${interaction}${eventType}`, values };
}

/** The event's title after the name of its team. */
function titleWithTeam({ eventType, contactLabelIds, title }: NotificationEvent, wording: Wording): string {
  // If the event is for several groups, leave out the group's name, because the reader may not belong to the first one.
  const isForSeveralGroups = eventType !== 'Fixture' && contactLabelIds.length > 1;
  return isForSeveralGroups ? title : `${getFirstNamedTeam(contactLabelIds[0], wording.labels)} ${title}`;
}

/** Describes a new event, or one that was changed or moved. */
function changedEventSentence(
  event: NotificationEvent,
  interaction: 'posted' | 'edited',
  values: Who & { title: string; date: string },
  wording: Wording,
): Sentence {
  const { eventType, notificationText, movedFrom } = event;
  if (notificationText) return { text: notificationText };

  const isMatch = eventType === 'Fixture';
  const title = interaction === 'edited' && !isMatch ? event.title : values.title;
  if (movedFrom) {
    const before = wording.formatDate({ ...event, ...movedFrom });
    return { key: `${SENTENCES}moved`, values: { title, before, date: values.date } };
  }
  const kind = interaction === 'posted' && isMatch ? 'newFixture' : eventType;
  return { key: `${SENTENCES}${interaction}.${kind}`, values: { ...values, title } };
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

/** The people whom a notification is about. */
export function namedPeople({
  interactionUsers = [],
}: Pick<Notification, 'interactionUsers'>): NamedPerson[] {
  return interactionUsers.map((person) => {
    const isContact = !('userAccount' in person);
    return isContact ? { firstName: person.firstName, fullName: fullName(person) } : person.userAccount;
  });
}

/** English lists end with "&". Other languages use their own rules: Spanish writes "Ana e Iker" instead of "y". */
export function joinNames(names: string[], locale: string): string {
  if (!locale.startsWith('en')) return new Intl.ListFormat(locale).format(names);

  const allButLast = names.slice(0, -1).join(', ');
  const last = names.at(-1);
  return [allButLast, last].filter(Boolean).join(' & ');
}

/** For example "Ann, Ben & 3 others" */
export function peopleText(
  people: readonly NamedPerson[],
  wording: Pick<Wording, 'othersText' | 'joinNames'>,
): string {
  const [first, second, third] = people;
  if (!first) return '';
  if (!second) return first.fullName;

  const names = [first.firstName, second.firstName];
  if (people.length > 3) {
    names.push(wording.othersText(people.length - 2));
  } else if (third?.firstName) {
    names.push(third.firstName);
  }
  return wording.joinNames(names);
}

/** The bank's description of a payment, which may be a translation key. Undefined if the details can't be parsed. */
function paymentDescription(details: string): string | undefined {
  try {
    const { description } = JSON.parse(details) as { description?: unknown };
    return typeof description === 'string' ? description : undefined;
  } catch {
    return undefined;
  }
}
