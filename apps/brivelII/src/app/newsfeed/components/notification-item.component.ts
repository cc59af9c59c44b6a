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
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly dateSuffix = inject(DateSuffixPipe);

  private readonly members = toSignal(this.addressBook.viewAddressBook);

  readonly not = input.required<Notification>();
  readonly currentUser = input<CurrentUser>();
  readonly contactLabels = input<readonly ContactLabel[]>([]);
  readonly currentClub = input.required<ClubRecord>();
  /** False until the names of teams and children are loaded. The sentence would be wrong without them. */
  readonly hasNames = input(true);
  readonly clicked = output<Notification>();
  readonly deleted = output<Notification>();

  protected readonly viewed = computed(() => Number(this.not().viewedMillis) > 0);
  protected readonly autoRead = computed(() => !!this.not().autoRead);
  protected readonly time = computed(() => Number(this.not().lastInteractionMillis));

  /** The id of the event that a message links to, or 0. */
  private readonly linkedEventId = computed(() => {
    const { targetUrl = '' } = this.not().directMessage ?? {};
    return targetUrl.includes('calendar/events/') ? Number(targetUrl.split('/').pop()) || 0 : 0;
  });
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
    this.members();
    const ids = [...new Set(this.not().dependants)];
    return ids.map((id) => this.addressBook.getContactSync(id)).filter((contact) => !!contact);
  });

  protected readonly sentence = computed(() => {
    this.language.locale();
    const not = this.not();
    const { firstName } = this.currentUser() ?? {};
    const { pushCampaign } = not;
    const merged =
      pushCampaign && firstName !== undefined
        ? {
            ...not,
            pushCampaign: { ...pushCampaign, messageReplaced: messageMerge(pushCampaign.message, firstName) },
          }
        : not;
    return sentenceOf(merged, this.wording());
  });

  private readonly wording = computed<Wording>(() => ({
    labels: this.contactLabels(),
    club: this.currentClub(),
    formatMoney: (amount, currency) => this.money.format(amount, currency),
    formatDate: (event) => this.formatEventDate(event),
    othersText: (count) => this.language.text('notifications.othersCount', { count }),
    moreText: (count) => this.language.text('notifications.andMore', { count }),
    joinNames: (names) => joinNames(names, this.language.locale()),
    hasText: (key, values = {}) => this.language.text(key, { ...values }) !== key,
  }));

  /** The team, if the notification is about exactly one. Its picture is shown then. */
  protected readonly team = computed(() => {
    const { contactLabel, eventFixtures } = this.not();
    const ids = contactLabel
      ? [contactLabel.contactLabelId]
      : ((eventFixtures?.[0] ?? this.linkedEvent())?.contactLabelIds ?? []);
    return ids.length === 1
      ? this.contactLabels().find(({ contactLabelId }) => contactLabelId === ids[0])
      : undefined;
  });
  protected readonly person = computed(() => {
    const { contentType, interactionUsers } = this.not();
    const [first] = interactionUsers;
    if (!first || contentType === 'DravoVoucher') return undefined;
    if (!('userAccount' in first)) return first;

    const { userAccountId = 0, firstName, fullName, portraitSource = '' } = first.userAccount;
    const lastName = fullName.slice(firstName.length + 1);
    return { userAccountId, firstName, lastName, portraitSource, hasProfileImage: !!portraitSource };
  });
  protected readonly icon = computed(() => {
    const not = this.not();
    const event = not.eventFixtures?.[0] ?? this.linkedEvent();
    if (event?.eventType === 'Social') return 'wine-outline';
    if (event?.eventType === 'Training') return 'barbell-outline';
    if (event) return 'calendar-outline';
    if (not.clubMedia) return not.clubMedia.bgRemoved ? 'person-outline' : 'image-outline';
    if (not.vimblyPost) return 'image-outline';
    if (not.websiteFeature) return 'globe-outline';
    if (not.forwardedEmail) return 'mail-outline';
    if (not.stripeInvoice || not.goCardlessMandate) return 'card-outline';
    return not.directMessage ? 'chatbox-ellipses-outline' : 'megaphone-outline';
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
    event.stopPropagation();
    this.deleted.emit(this.not());
  }

  private formatEventDate({ matchTime, startDate }: NotificationEvent): string {
    const time =
      matchTime > 0
        ? this.language.text('notifications.eventAt', { time: this.dates.toFormat(matchTime, 'H:mm') })
        : '';
    const number = this.dates.toFormat(startDate, 'd');
    const day = this.language.current() === 'es' ? number : this.dateSuffix.transform(number);
    return (
      time +
      this.language.text('notifications.eventOn', {
        month: this.dates.toFormat(startDate, 'MMM'),
        day,
        number,
      })
    );
  }
}
