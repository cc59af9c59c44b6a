/*
 * Lists the club's bulk emails page by page and shows for each one who received, opened, bounced
 * or complained about it. A change of club clears the list and loads it again, and a counter makes
 * sure that late answers for the previous club are dropped. Opening an email loads its recipients,
 * which are split into lists, and the chosen list is what gets sorted, selected and written to.
 * Recipients are matched to members by their account id, and that decides who can be selected,
 * viewed or messaged. Answers for an email that is no longer open, or no longer previewed, are
 * ignored.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { broadcastComposer } from '@app/chats/chats.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { ManageService } from '@app/home/data/manage.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { contactDetail } from '@app/member/member.screens';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { BrivelMailService } from '@app/shared/data/brivel-mail.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { CoversPageDirective } from '@app/shared/directives/covers-page.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { fullName, isDeletedMember } from '@common/members';
import type { ForwardedEmail, MailEventItem } from '@common/wire/manage-club';
import { TranslatePipe } from '@ngx-translate/core';
import {
  complaintRate,
  countOpens,
  figuresState,
  isInDeliveryLog,
  type MailList,
  mailLists,
  recipientLists,
} from '../data/mail-lists';
import { ReasonPipe } from '../pipes/reason.pipe';

/**
 * A page with exactly this many emails is taken as a sign that there are more, so this has to
 * match the number that the server returns at a time.
 */
const PAGE_SIZE = 50;

/** Reports about the emails that the club has sent to many people. */
@Component({
  selector: 'app-email-reports',
  imports: [
    ionic,
    CoversPageDirective,
    DateTimePipe,
    DependantInEventComponent,
    LoadingStateComponent,
    ReasonPipe,
    SafePipe,
    StandardHeaderComponent,
    TranslatePipe,
  ],
  templateUrl: './email-reports.page.html',
  styleUrl: './email-reports.page.css',
})
export class EmailReportsPage {
  private readonly mail = inject(BrivelMailService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly manage = inject(ManageService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  private readonly clubMembers = inject(ClubMembersService);
  private readonly addressBookMembers = toSignal(inject(AddressBookService).viewAddressBook);
  /** The club's members. Those without a team are missing until they have been requested. */
  private readonly members = toSignal(this.clubMembers.members);
  /** The members by their id. */
  protected readonly contactMap = computed(() => {
    const currentMembers = this.members()?.filter((member) => !isDeletedMember(member)) ?? [];
    const allMembers = [...currentMembers, ...(this.addressBookMembers() ?? [])];
    // If somebody is in both lists, the entry from the address book wins, because a later entry
    // replaces an earlier one with the same id.
    return new Map(allMembers.map((member) => [member.userAccountId, member]));
  });
  /**
   * Also true if the request has failed, so that nothing waits for members who won't arrive.
   */
  protected readonly areMembersLoaded = computed(() => !!this.members() || this.clubMembers.membersFailed());

  protected readonly search = signal('');
  /** The emails that have been loaded so far. Undefined until the first ones arrive, or if they can't be loaded. */
  private readonly emails = signal<ForwardedEmail[] | undefined>(undefined);
  protected readonly hasMore = signal(false);
  protected readonly viewEmailList = computed(() => {
    const searchText = normaliseForSearch(this.search().trim());
    return this.emails()?.filter(({ subject, toUserName = '', userAccountId }) => {
      // The sender's name comes from the member map, so the search results are updated when more
      // members arrive. A sender who isn't in the map can still be found by the subject or
      // `toUserName`.
      const { firstName = '', lastName = '' } = this.contactMap().get(userAccountId) ?? {};
      const emailText = normaliseForSearch(`${subject} ${toUserName} ${firstName} ${lastName}`);
      return emailText.includes(searchText);
    });
  });
  /**
   * Looks at all loaded emails, whatever the search is. The email to focus, below, is taken only
   * from those that match the search.
   */
  protected readonly hasSpamComplaints = computed(
    () => !!this.emails()?.some(({ webhookSpamComplaints }) => webhookSpamComplaints > 0),
  );
  protected readonly showSpam = signal(false);
  protected readonly forwardEmailIdFocus = computed(
    () =>
      this.viewEmailList()?.find(({ webhookSpamComplaints }) => webhookSpamComplaints > 0)?.forwardedEmailId,
  );

  /** The email whose details are open. */
  protected readonly email = signal<ForwardedEmail | undefined>(undefined);
  protected readonly openEmailId = computed(() => this.email()?.forwardedEmailId);
  protected readonly selected = signal<MailList>('Sent');
  private readonly recipientItems = signal<MailEventItem[]>([]);
  protected readonly isReadingStats = signal(false);
  protected readonly hasFailed = signal(false);
  protected readonly isSortedByReason = signal(false);
  protected readonly recipientLists = computed(() =>
    recipientLists(this.recipientItems(), !!this.email()?.targetSends),
  );
  protected readonly visibleRecipients = computed(() => {
    const recipients = this.recipientLists()[this.selected()];
    if (!this.isSortedByReason()) return recipients;
    // Sorts a copy, because `sort()` would change the array that `recipientLists` has cached, and
    // the original order would be lost. Recipients without a reason come first.
    return [...recipients].sort((a, b) => (a.reason ?? '').localeCompare(b.reason ?? ''));
  });
  protected readonly showsReasons = computed(
    () => this.selected() === 'Bounced' || this.selected() === 'NotSent',
  );
  protected readonly counters = computed(() => {
    const email = this.email();
    if (!email) return [];
    const { targetSends, recipientCount, fails, webhookSpamComplaints } = email;
    // The record type requires a count for each list, so a new kind of list can't be forgotten
    // here.
    const counts: Record<MailList, number> = {
      Sent: recipientCount,
      Opens: countOpens(email).count,
      Bounced: fails,
      NotSent: Math.max(0, (targetSends ?? recipientCount) - recipientCount),
      Complaints: webhookSpamComplaints,
    };
    return mailLists.map((name) => ({ name, count: counts[name] }));
  });
  protected readonly mode = signal<'' | 'select'>('');
  /**
   * Holds the ids of the recipient items, not of the members' accounts.
   */
  private readonly selectedItemIds = signal<ReadonlySet<string>>(new Set());
  protected readonly selectingCount = computed(() => this.selectedItemIds().size);

  protected readonly previewedEmail = signal<ForwardedEmail | undefined>(undefined);
  /** The URL of the email's text. False if the text isn't stored, and undefined until that is known. */
  protected readonly processedStoredContentUrl = signal<string | false | undefined>(undefined);

  protected readonly figuresState = figuresState;
  protected readonly isInDeliveryLog = isInDeliveryLog;
  protected readonly countOpens = countOpens;
  protected readonly complaintRate = complaintRate;

  constructor() {
    // Fields are initialised before the constructor's body runs, including those declared further
    // down. So `loadMore` and `clubChangeCount` are ready even if the club is emitted immediately.
    inject(ClubService)
      .currentClubChanges.pipe(takeUntilDestroyed())
      .subscribe(() => {
        this.emails.set(undefined);
        this.hasMore.set(false);
        this.closeEmail();
        this.closeModal();
        // Raise the counter before loading, so that the new request is counted for the new club
        // and any request still running is recognised as old.
        this.clubChangeCount++;
        void this.loadMore.run();
      });
  }

  ionViewWillEnter(): void {
    this.manage.setChildOpen('emailReports');
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected filter(text: string): void {
    this.search.set(text);
  }

  /** Increases with each change of club, to recognise answers for the previous club. */
  private clubChangeCount = 0;
  protected readonly loadMore = new Task(async () => {
    let isForCurrentClub = false;
    // Repeats if the club changed during the request. The next round finds the list cleared and
    // starts with the new club's first page. A failed request for the current club also ends the
    // loop.
    while (!isForCurrentClub) {
      isForCurrentClub = await this.loadNextPage();
    }
  });

  /** Returns false if the person has changed to another club meanwhile. The emails are then ignored. */
  private async loadNextPage(): Promise<boolean> {
    // Remember the counter before the request, to compare it with the value afterwards.
    const { clubChangeCount } = this;
    const loadedEmails = this.emails() ?? [];
    const nextEmails = await this.mail.getForwardedEmailsReports(loadedEmails.length);
    // The message is only for a failed further page. If the first page fails, `emails` stays
    // undefined, which shows the failure by itself. An empty page is still an array, so it isn't a
    // failure.
    if (!nextEmails && loadedEmails.length) {
      void this.toasts.presentToast('clubTools.mail.failed');
    }

    const isForCurrentClub = clubChangeCount === this.clubChangeCount;
    if (nextEmails && isForCurrentClub) {
      // After pages of 50 and 12 emails, this is false. If the total is exactly 100, one more
      // request returns an empty page and ends the list.
      this.hasMore.set(nextEmails.length === PAGE_SIZE);
      this.emails.set([...loadedEmails, ...nextEmails]);
    }
    return isForCurrentClub;
  }

  protected async loadMoreOnScroll(event: Event): Promise<void> {
    const infiniteScroll = event.target as HTMLIonInfiniteScrollElement;
    await this.loadMore.run();
    // Ionic keeps the infinite scroll in its loading state until this is called, and wouldn't ask
    // for further pages.
    await infiniteScroll.complete();
  }

  protected async openBounceData(email: ForwardedEmail, list: MailList = 'Sent'): Promise<void> {
    this.email.set(email);
    this.selected.set(list);
    // Clear the previous email's recipients first, or they would appear under the new email while
    // its own are loading.
    this.recipientItems.set([]);
    this.stopSelecting();
    await this.readStats(email);
  }

  /** Loads the details of an email. If another one is open by then, they aren't shown. */
  protected async readStats(email: ForwardedEmail): Promise<void> {
    this.isReadingStats.set(true);
    const entries = await this.mail.getEmailEventStats(email);
    // `getEmailEventStats()` has changed the email itself. Replace the list, so that Angular draws it again.
    this.emails.update((emails) => emails && [...emails]);
    // Compares the object itself, which works because the list above is copied but its emails are
    // not. When another email is open, its own call resets `isReadingStats`, so this one must
    // leave it alone.
    const isStillOpen = this.email() === email;
    if (!isStillOpen) return;

    const entry = entries?.[0];
    const items = entry?.items ?? [];
    this.recipientItems.set(items);
    // An item without an account id counts as unknown too, because 0 stands in for it. The members
    // are requested once for the whole list, and `contactMap` updates when they arrive.
    const hasUnknownMember = items.some(({ userAccountId = 0 }) => !this.contactMap().has(userAccountId));
    if (hasUnknownMember) {
      this.clubMembers.getMembers();
    }
    // An answer with an entry but no items is treated as a failure. An empty answer isn't, and
    // simply shows no recipients.
    const hasNoDetails = !!entry && !entry.items;
    this.hasFailed.set(!entries || hasNoDetails);
    this.isReadingStats.set(false);
  }

  protected closeEmail(): void {
    this.email.set(undefined);
    this.stopSelecting();
  }

  protected selectList(list: MailList): void {
    this.selected.set(list);
    // The selection belongs to the list that was visible, so it doesn't carry over to another one.
    this.stopSelecting();
  }

  protected sortBy(): void {
    this.isSortedByReason.update((isSorted) => !isSorted);
  }

  /** Explains why somebody didn't get the email. Without `item`, explains the figures. */
  protected reason(tap: Event, item?: MailEventItem): void {
    tap.stopPropagation();
    if (item) {
      const message = this.describeReason(item);
      void this.moreInfo.moreInfo(tap, { heading: 'clubTools.mail.reason', message });
    } else {
      const message = 'clubTools.mail.statsInfo';
      void this.moreInfo.moreInfo(tap, { heading: 'clubTools.mail.stats', message });
    }
  }

  private describeReason({ deliveryStatus, reason }: MailEventItem): string {
    // The server's own text comes first, then the converted reason, then a general message. Empty
    // texts are skipped as well as missing ones.
    const serverMessage = deliveryStatus?.description || deliveryStatus?.message;
    return serverMessage || this.mail.convertNoSendReason(reason) || 'clubTools.mail.noReason';
  }

  protected explainNotSent(tap: Event): void {
    tap.stopPropagation();
    const heading = 'clubTools.mail.lists.NotSent';
    void this.moreInfo.moreInfo(tap, { heading, message: 'clubTools.mail.notSentInfo' });
  }

  /** Selects the recipient, or offers what can be done about them. */
  protected async checkUser(tap: Event, item: MailEventItem): Promise<void> {
    // Undefined for people who have left the club or whose account isn't known. They only have an
    // obscured name, and can't be viewed or messaged.
    const member = this.contactMap().get(item.userAccountId ?? 0);
    if (this.mode() === 'select') {
      // Only current members can be selected, because nobody else can get a message.
      if (member) {
        this.toggleSelected(item);
      }
      return;
    }

    const title = member ? fullName(member) : item.obscuredUserName;
    const action = await this.sheets.ask(title, {
      view: member && 'clubTools.mail.viewProfile',
      chat: member && 'clubTools.mail.chat',
      info: this.showsReasons() ? 'clubTools.mail.bouncedInfo' : undefined,
    });
    if (action === 'info') {
      this.reason(tap, item);
    } else if (action === 'view' && member) {
      await this.modals.open(contactDetail, { contactId: member.userAccountId }, sidePanel);
    } else if (action === 'chat' && member) {
      await this.chatOpener.closeModalsAndOpenChat(member.userAccountId);
    }
  }

  protected isSelected({ id }: MailEventItem): boolean {
    return this.selectedItemIds().has(id);
  }

  private toggleSelected({ id }: MailEventItem): void {
    // Changes a copy, because a signal only notifies its readers when it gets a different object.
    const selectedIds = new Set(this.selectedItemIds());
    if (selectedIds.has(id)) {
      selectedIds.delete(id);
    } else {
      selectedIds.add(id);
    }
    this.selectedItemIds.set(selectedIds);
  }

  /** Starts or stops selecting recipients, to write to those who didn't read the email. */
  protected toggleChase(): void {
    const isSelecting = this.mode() === 'select';
    if (isSelecting) {
      this.stopSelecting();
    } else {
      this.mode.set('select');
    }
  }

  private stopSelecting(): void {
    this.mode.set('');
    this.selectedItemIds.set(new Set());
  }

  protected selectAll(): void {
    // Takes only the list that is shown, and leaves out recipients who can't be messaged, as
    // `checkUser()` does for single ones. The result replaces the earlier selection.
    const currentMembers = this.visibleRecipients().filter(({ userAccountId = 0 }) =>
      this.contactMap().has(userAccountId),
    );
    this.selectedItemIds.set(new Set(currentMembers.map(({ id }) => id)));
  }

  /** Writes to the selected people. */
  protected async pushNotifications(): Promise<void> {
    const selectedItems = this.visibleRecipients().filter((item) => this.isSelected(item));
    // Maps each item to its member, and drops those no longer in the map, since `flatMap()` adds
    // nothing for an empty array.
    const recipientUserAccounts = selectedItems.flatMap(
      ({ userAccountId = 0 }) => this.contactMap().get(userAccountId) ?? [],
    );
    const inputs = {
      sendType: 'broadcast',
      showChoice: true,
      isModal: true,
      recipientUserAccounts,
    } as const;
    await this.modals.open(broadcastComposer, inputs, sidePanel);
    // Runs once `open()` has finished, whether or not a message was sent.
    this.stopSelecting();
  }

  protected async openPreview(tap: Event, email: ForwardedEmail): Promise<void> {
    tap.stopPropagation();
    this.previewedEmail.set(email);
    await this.readContent(email);
  }

  protected async readContent(email: ForwardedEmail): Promise<void> {
    this.processedStoredContentUrl.set(undefined);
    const url = await this.mail.getMailContent(email.forwardedEmailId);
    // If another preview was opened or this one was closed meanwhile, the late URL must not
    // replace the current state.
    if (this.previewedEmail() === email) {
      this.processedStoredContentUrl.set(url);
    }
  }

  protected closeModal(): void {
    this.previewedEmail.set(undefined);
  }
}
