/*
 * Lets the user pick one club member and sends that member a chat message that asks for a report
 * or for the attendance. The address book, the invited people and the search term feed a computed
 * list of candidates, in which people who will probably be at the event come first. select()
 * stores the chosen person. sendMessage then builds the message from the job, the event and the
 * personal text, and closes the modal once the forwarding service reports success.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { isActiveMember } from '@app/contacts/data/member-picker';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { injectLater } from '@app/platform/data/inject-later';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { internalLink, pageLink } from '@app/shared/data/app-links';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName, guardianIdsOf, isAdultMember, isDeletedMember } from '@common/members';
import { eventReportPath } from '@common/site-pages';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRightsService } from '../data/event-rights.service';
import { EventUserMapService } from '../data/event-user-map.service';

/** The maximum number of people in the list. To find others, people type more letters. */
const MAX_SEARCH_RESULTS = 30;

/** How many people are suggested before a search. The list is short to leave room for the message. */
const MAX_SUGGESTIONS = 4;

/** Asks a member to write an event's report or to mark who is present. The member gets a message with a link. */
@Component({
  selector: 'app-assign-helper',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './assign-helper.page.html',
  styleUrl: './assign-helper.page.css',
})
export class AssignHelperComponent extends ModalScreen<void> {
  private readonly dates = inject(DateTimeService);
  /**
   * The dynamic import keeps the chat code out of this page's own imports. sendMessage has to
   * await the service before it can use it.
   */
  private readonly loadForwardService = injectLater(async () => {
    const { ForwardService } = await import('@app/chats/data/forward.service');
    return ForwardService;
  });
  private readonly language = inject(LanguageService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly toasts = inject(ToastService);
  protected readonly currentUser = inject(EventRightsService).currentUser;
  /**
   * With requireSync, toSignal throws if the club isn't available at once. In return, club() needs
   * no check for undefined.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly addressBook = inject(AddressBookService);
  /**
   * This is undefined until the address book first emits, so the computed lists below fall back to
   * an empty array.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  protected readonly areAllMembersLoaded = toSignal(this.addressBook.full2022AddressBookReady);
  /** The invited people of each event, by its id. They may still be loading. */
  private readonly inviteesByEvent = toSignal(inject(EventUserMapService).getAllEventsUserMap(), {
    requireSync: true,
  });

  readonly event = input.required<EventFixture>();
  readonly isAttendance = input<boolean>();

  /** What the member is asked to do. */
  protected readonly job = computed(() => {
    // Attendance wins over the event type, so a match with isAttendance set gives 'attendance'.
    // The value is also a part of the translation keys in jobText(), so the two have to change
    // together.
    if (this.isAttendance()) return 'attendance';
    return this.event().eventType === 'Fixture' ? 'matchReport' : 'report';
  });

  protected readonly searchTerm = signal('');
  protected readonly selectedContact = signal<Contact | undefined>(undefined);
  protected readonly personalMessage = signal('');
  /** The ids of people who will be at the event anyway: invited adults, and the guardians of invited children. */
  private readonly likelyHelperIds = computed(() => {
    const { eventFixtureId, eventUsersData } = this.event();
    // The event's own list is used only if the map has no entry for the event. An empty entry
    // still counts as an answer. If both are missing, the set of ids is empty and nobody is
    // suggested.
    const invitees = this.inviteesByEvent().get(eventFixtureId) ?? eventUsersData?.data;
    const inviteeIds = new Set(invitees?.map(({ userAccountId }) => userAccountId));
    const invitedMembers = (this.members() ?? []).filter(({ userAccountId }) =>
      inviteeIds.has(userAccountId),
    );
    const { addressBookId } = this.club();
    // An invited adult with id 7 and an invited child whose guardians are 3 and 4 give 7, 3 and 4.
    // The set then removes duplicates, such as a parent of two invited children.
    const helperIds = invitedMembers.flatMap((member) =>
      isAdultMember(member) ? member.userAccountId : guardianIdsOf(member, addressBookId),
    );
    return new Set(helperIds);
  });
  protected readonly filteredContactList = computed(() => {
    const searchTerm = normaliseForSearch(this.searchTerm());
    const likelyHelperIds = this.likelyHelperIds();
    const isLikelyHelper = ({ userAccountId }: Contact) => likelyHelperIds.has(userAccountId);
    // The name and the search term go through the same normalisation, because otherwise they
    // couldn't be compared.
    const isFound = (member: Contact) => normaliseForSearch(fullName(member)).includes(searchTerm);

    const candidates = (this.members() ?? []).filter((member) => this.canBeAsked(member));
    // Without a search term only likely helpers are listed. With one, all members who can be asked
    // are searched.
    const matches = this.contactUtils.sortContacts(candidates.filter(searchTerm ? isFound : isLikelyHelper));
    const likelyHelpers = matches.filter(isLikelyHelper);
    const otherMembers = matches.filter((member) => !isLikelyHelper(member));
    // Likely helpers are put first before the list is cut, so the limit drops other members first.
    // With 3 likely helpers and 40 other matches, the list holds the 3 and the first 27 others.
    // Both groups keep the order from sortContacts().
    return [...likelyHelpers, ...otherMembers].slice(0, searchTerm ? MAX_SEARCH_RESULTS : MAX_SUGGESTIONS);
  });
  protected readonly localEventTitle = computed(() => {
    const { title, startDate } = this.event();
    return `${title}, ${this.dates.toFormat(startDate, 'cccc d LLLL')}`;
  });

  protected readonly sendMessage = new Task(async () => {
    const contact = this.selectedContact();
    if (!contact) return;

    const forwarding = await this.loadForwardService();
    const isSent = await forwarding.sendTo(contact, this.requestMarkup());
    // The modal stays open if the message wasn't sent, so the chosen person and the personal text
    // are kept for another attempt.
    if (!isSent) return;

    void this.toasts.presentToast(this.language.text('events.helper.sent', { name: contact.firstName }));
    await this.close();
  });

  constructor() {
    super();
    // Isn't awaited: the list works with the members that are there and is computed again when
    // more arrive.
    void this.addressBook.waitForAllMembers();
  }

  protected select(contact: Contact): void {
    this.selectedContact.set(contact);
    // An empty search term brings the list back to the suggestions.
    this.searchTerm.set('');
  }

  private canBeAsked(member: Contact): boolean {
    const isCurrentUser = member.userAccountId === this.currentUser().userAccountId;
    return !isCurrentUser && !isDeletedMember(member) && isActiveMember(member, this.club());
  }

  /** Returns the text of the message: the request, a link, and what the person has added. */
  private requestMarkup(): string {
    // The lines are joined as markup, so plain text is escaped: a "<" in an event title would
    // otherwise be read as the start of a tag. The link is added as it is, because escaping would
    // show its markup as text.
    const lines = [
      `<b>${escapeMarkup(this.jobText('heading'))}</b>`,
      escapeMarkup(this.jobText('text', { event: this.localEventTitle() })),
      this.jobLink(),
    ];
    const personalMessage = this.personalMessage().trim();
    // The text is trimmed first, so a message of spaces adds no empty line.
    if (personalMessage) {
      lines.push(escapeMarkup(personalMessage));
    }
    return lines.join('<br>');
  }

  private jobLink(): string {
    const { eventFixtureId } = this.event();
    const linkText = this.jobText('open');
    // The register is a page of the app, while a report is opened through an internal link with
    // the "editreport:" prefix.
    if (this.isAttendance()) return pageLink(`/app/events/register/${Number(eventFixtureId)}`, linkText);
    return internalLink(`editreport:${eventReportPath(eventFixtureId)}`, linkText);
  }

  private jobText(key: string, values?: object): string {
    // For the job 'report' and the key 'open', this reads 'events.helper.report.open'.
    return this.language.text(`events.helper.${this.job()}.${key}`, { ...values });
  }
}
