import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChatService } from '@app/chats/data/chat.service';
import { ForwardService } from '@app/chats/data/forward.service';
import { internalLink, pageLink } from '@app/chats/data/link-targets';
import { personRecipient } from '@app/chats/data/recipients';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { isActiveMember } from '@app/contacts/data/member-picker';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName, guardianIdsOf, isAdultMember, isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { eventReportPath } from '../data/event-report.service';
import { EventRightsService } from '../data/event-rights.service';
import { EventUserMapService } from '../data/event-user-map.service';

/** The maximum number of people in the list. To find others, people type more letters. */
const SHOWN = 30;
/** The number of people before a search, which leaves room for the message. */
const SUGGESTED = 4;

/** Asks a member to write an event's report or to mark who is present. The member gets a message with a link. */
@Component({
  selector: 'app-assign-helper',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './assign-helper.page.html',
  styleUrl: './assign-helper.page.css',
})
export class AssignHelperComponent extends ModalScreen<void> {
  private readonly chats = inject(ChatService);
  private readonly dates = inject(DateTimeService);
  private readonly forwarding = inject(ForwardService);
  private readonly language = inject(LanguageService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly toasts = inject(ToastService);
  protected readonly currentUser = inject(EventRightsService).currentUser;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly addressBook = inject(AddressBookService);
  private readonly book = toSignal(this.addressBook.viewAddressBook);
  protected readonly isWhole = toSignal(this.addressBook.full2022AddressBookReady);
  /** The invited people may still be loading. */
  private readonly invited = toSignal(inject(EventUserMapService).getAllEventsUserMap(), {
    requireSync: true,
  });

  readonly event = input.required<EventFixture>();
  readonly isAttendance = input<boolean>();

  /** What the member is asked to do. */
  protected readonly job = computed(() => {
    if (this.isAttendance()) return 'attendance';
    return this.event().eventType === 'Fixture' ? 'matchReport' : 'report';
  });

  protected readonly search = signal('');
  protected readonly selectedContact = signal<Contact | undefined>(undefined);
  protected readonly words = signal('');
  /** The people who will be there anyway: those who are invited, and the guardians of invited children. */
  private readonly atHand = computed(() => {
    const { eventFixtureId, eventUsersData } = this.event();
    const places = this.invited().get(eventFixtureId) ?? eventUsersData?.data;
    const invited = new Set(places?.map(({ userAccountId }) => userAccountId));
    const people = (this.book() ?? []).filter(({ userAccountId }) => invited.has(userAccountId));
    const { addressBookId } = this.club();
    return new Set(
      people.flatMap((one) => (isAdultMember(one) ? one.userAccountId : guardianIdsOf(one, addressBookId))),
    );
  });
  protected readonly filteredContactList = computed(() => {
    const term = normaliseForSearch(this.search());
    const atHand = this.atHand();
    const found = (this.book() ?? []).filter(
      (contact) =>
        contact.userAccountId !== this.currentUser().userAccountId &&
        !isDeletedMember(contact) &&
        isActiveMember(contact, this.club()) &&
        normaliseForSearch(fullName(contact)).includes(term) &&
        (!!term || atHand.has(contact.userAccountId)),
    );
    const isFar = ({ userAccountId }: Contact) => (atHand.has(userAccountId) ? 0 : 1);
    return this.contactUtils
      .sortContacts(found)
      .sort((one, other) => isFar(one) - isFar(other))
      .slice(0, term ? SHOWN : SUGGESTED);
  });
  protected readonly localEventTitle = computed(() => {
    const { title, startDate } = this.event();
    return `${title}, ${this.dates.toFormat(startDate, 'cccc d LLLL')}`;
  });

  protected readonly sendMessage = new Task(async () => {
    const contact = this.selectedContact();
    if (!contact) return;

    const { eventFixtureId } = this.event();
    const text = (key: string, values?: object) =>
      this.language.text(`events.helper.${this.job()}.${key}`, { ...values });
    const link = this.isAttendance()
      ? pageLink(`/app/events/register/${Number(eventFixtureId)}`, text('open'))
      : internalLink(`editreport:${eventReportPath(eventFixtureId)}`, text('open'));
    const own = escapeMarkup(this.words().trim());
    const message = [
      `<b>${escapeMarkup(text('heading'))}</b>`,
      escapeMarkup(text('text', { event: this.localEventTitle() })),
      link,
      ...(own ? [own] : []),
    ].join('<br>');
    if (!(await this.forwarding.forwardIt([personRecipient(contact)], this.chats.newMessage(message))))
      return;

    void this.toasts.presentToast(this.language.text('events.helper.sent', { name: contact.firstName }));
    await this.close();
  });

  constructor() {
    super();
    void this.addressBook.waitForAllMembers();
  }

  protected select(contact: Contact): void {
    this.selectedContact.set(contact);
    this.search.set('');
  }
}
