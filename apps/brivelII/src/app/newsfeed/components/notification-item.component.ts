/*
 * Turns one notification into the values its template shows, and hands taps and deletions back to
 * the parent through outputs. Nearly everything is a computed signal derived from the inputs, so a
 * changed notification, label list or club updates the view without extra calls. Two sources
 * arrive later: the address book and an event that a message links to. Until they emit, the values
 * that depend on them fall back to an empty list, no team or a more general icon. The sentence
 * itself comes from sentenceOf, which gets the notification together with an object of wording
 * functions.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { DateSuffixPipe } from '@app/platform/pipes/date-suffix.pipe';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Notification, NotificationEvent } from '@common/wire/newsfeed';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, first, switchMap } from 'rxjs';
import { joinNames, messageMerge, sentenceOf, type Wording } from '../data/notification-sentence';

/** One notification in the list: a picture, a sentence and the time. */
@Component({
  selector: 'app-notification-item',
  imports: [
    ionic,
    ClubCrestComponent,
    ContactLabelIconComponent,
    DateTimePipe,
    TranslatePipe,
    UserImageComponent,
  ],
  providers: [DateSuffixPipe],
  templateUrl: './notification-item.component.html',
  styleUrl: './notification-item.component.css',
})
export class NotificationItemComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  protected readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly dateSuffix = inject(DateSuffixPipe);

  /**
   * Undefined until the address book first emits. It serves only as a trigger for the dependants
   * below.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);

  readonly not = input.required<Notification>();
  readonly currentUser = input<CurrentUser>();
  readonly contactLabels = input<readonly ContactLabel[]>([]);
  readonly currentClub = input.required<ClubRecord>();
  /** False until the names of teams and children are loaded. The sentence would be wrong without them. */
  readonly hasNames = input(true);
  readonly clicked = output<Notification>();
  readonly deleted = output<Notification>();

  /**
   * A missing time becomes NaN or 0, and neither is greater than 0, so such a notification counts
   * as not viewed.
   */
  protected readonly viewed = computed(() => Number(this.not().viewedMillis) > 0);
  protected readonly autoRead = computed(() => !!this.not().autoRead);
  protected readonly time = computed(() => Number(this.not().lastInteractionMillis));

  /** The id of the event that a message links to, or 0. */
  private readonly linkedEventId = computed(() => {
    const { targetUrl = '' } = this.not().directMessage ?? {};
    // A target ending in "calendar/events/42" gives 42. A last segment that isn't a number gives
    // NaN, which becomes 0, as does an empty one after a trailing slash.
    return targetUrl.includes('calendar/events/') ? Number(targetUrl.split('/').pop()) || 0 : 0;
  });
  /**
   * The id 0 is filtered out, so notifications without an event link request nothing. Empty
   * results are skipped, and the first real event ends the subscription.
   */
  private readonly linkedEvent = toSignal(
    toObservable(this.linkedEventId).pipe(
      filter(Boolean),
      switchMap((id) => this.events.getEvent(id)),
      first((event): event is EventFixture => !!event),
    ),
    { initialValue: undefined },
  );

  /** The person's children whom the notification is about. */
  protected readonly dependants = computed(() => {
    // The value is ignored on purpose. Reading the signal makes the synchronous lookups below run
    // again whenever the address book emits; otherwise contacts that load late would stay missing.
    this.members();
    // The Set drops repeated ids, so [7, 7, 9] looks up 7 and 9 once each. Ids without a contact
    // are left out of the result.
    const dependantIds = [...new Set(this.not().dependants)];
    return dependantIds.map((id) => this.addressBook.getContactSync(id)).filter((contact) => !!contact);
  });

  protected readonly sentence = computed(() => {
    // Reading the locale makes the sentence change with the app's language.
    this.language.locale();
    // The name is merged in first, so that sentenceOf already receives the personal message.
    return sentenceOf(this.withOwnName(this.not()), this.wording());
  });

  /**
   * Hands sentenceOf its formatting and translation as plain functions, so it needs no injected
   * services.
   */
  private readonly wording = computed<Wording>(() => ({
    labels: this.contactLabels(),
    club: this.currentClub(),
    formatMoney: (amount, currency) => this.money.format(amount, currency),
    formatDate: (event) => this.formatEventDate(event),
    othersText: (count) => this.language.text('notifications.othersCount', { count }),
    moreText: (count) => this.language.text('notifications.andMore', { count }),
    joinNames: (names) => joinNames(names, this.language.locale()),
    // A text counts as existing if the lookup returns something other than the key itself.
    hasText: (key, values = {}) => this.language.text(key, { ...values }) !== key,
  }));

  /** The team, if the notification is about exactly one. Its picture is shown then. */
  protected readonly team = computed(() => {
    const { contactLabel, eventFixtures } = this.not();
    // An event that comes with the notification wins over one that a message links to.
    const event = eventFixtures?.[0] ?? this.linkedEvent();
    // The notification's own label takes precedence over the event's teams. An event with two
    // teams gives no single team, so the result is undefined.
    const teamIds = contactLabel ? [contactLabel.contactLabelId] : (event?.contactLabelIds ?? []);
    if (teamIds.length !== 1) return undefined;
    return this.contactLabels().find(({ contactLabelId }) => contactLabelId === teamIds[0]);
  });
  protected readonly person = computed(() => {
    const { contentType, interactionUsers } = this.not();
    const [firstPerson] = interactionUsers;
    // Vouchers show no person, even if they name one.
    if (!firstPerson || contentType === 'DravoVoucher') return undefined;

    // The list holds two shapes: contacts, which are returned as they are, and entries with a
    // userAccount, which are converted below to the fields used here.
    const isContact = !('userAccount' in firstPerson);
    if (isContact) return firstPerson;

    const { userAccountId = 0, firstName, fullName, portraitSource = '' } = firstPerson.userAccount;
    // Relies on the full name starting with the first name and one separator. With "Ann" and "Ann
    // Lee", slice(4) leaves "Lee".
    const lastName = fullName.slice(firstName.length + 1);
    return { userAccountId, firstName, lastName, portraitSource, hasProfileImage: !!portraitSource };
  });
  /**
   * The first match wins, so the order matters: an event decides the icon before any other
   * content, and a direct message is only considered at the end. A message that links to a
   * training therefore shows the barbell once the event has loaded.
   */
  protected readonly icon = computed(() => {
    const notification = this.not();
    const event = notification.eventFixtures?.[0] ?? this.linkedEvent();
    if (event?.eventType === 'Social') return 'wine-outline';
    if (event?.eventType === 'Training') return 'barbell-outline';
    if (event) return 'calendar-outline';
    if (notification.clubMedia) return notification.clubMedia.bgRemoved ? 'person-outline' : 'image-outline';
    if (notification.vimblyPost) return 'image-outline';
    if (notification.websiteFeature) return 'globe-outline';
    if (notification.forwardedEmail) return 'mail-outline';
    if (notification.stripeInvoice || notification.goCardlessMandate) return 'card-outline';
    return notification.directMessage ? 'chatbox-ellipses-outline' : 'megaphone-outline';
  });
  /** The icon for a notification about a team. */
  protected readonly teamIcon = computed(() => {
    const { contactLabel, interactionType } = this.not();
    if (!contactLabel) return '';
    return interactionType.name === 'joined' ? 'people-outline' : 'person-add-outline';
  });

  protected onClick(): void {
    this.clicked.emit(this.not());
  }

  protected delete(event: Event): void {
    // Keeps the click from also reaching handlers on surrounding elements, which could treat it as
    // opening the notification.
    event.stopPropagation();
    this.deleted.emit(this.not());
  }

  /** Puts the person's name into a message that was written for many people. */
  private withOwnName(notification: Notification): Notification {
    const { pushCampaign } = notification;
    const firstName = this.currentUser()?.firstName;
    // Without a campaign or a known first name, the notification passes through unchanged.
    if (!pushCampaign || firstName === undefined) return notification;

    const messageReplaced = messageMerge(pushCampaign.message, firstName);
    // Builds copies, because the notification is an input that the parent owns and onClick emits
    // the original.
    return { ...notification, pushCampaign: { ...pushCampaign, messageReplaced } };
  }

  /** For example " at 14:05 on Mar 3rd" */
  private formatEventDate(event: NotificationEvent): string {
    let timeText = '';
    // A match time of 0 leaves out the time, and the text starts with the date.
    if (event.matchTime > 0) {
      const time = this.dates.toFormat(event.matchTime, 'H:mm');
      timeText = this.language.text('notifications.eventAt', { time });
    }
    const number = this.dates.toFormat(event.startDate, 'd');
    // Spanish uses the plain day number, while other languages get the suffix. The translation
    // receives both forms and can use either.
    const day = this.language.current() === 'es' ? number : this.dateSuffix.transform(number);
    const month = this.dates.toFormat(event.startDate, 'MMM');
    return timeText + this.language.text('notifications.eventOn', { month, day, number });
  }
}
