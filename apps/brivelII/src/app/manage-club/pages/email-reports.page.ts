import { Component, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { broadcastComposer } from '@app/chats/chats.screens';
import { OpenChatService } from '@app/chats/data/open-chat.service';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { contactDetail } from '@app/member/member.screens';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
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
import { BrivelMailService } from '../data/brivel-mail.service';
import {
  complaintRate,
  countOpens,
  figuresState,
  isInDeliveryLog,
  type MailList,
  mailLists,
  recipientLists,
} from '../data/mail-lists';
import { ManageService } from '../data/manage.service';
import { ReasonPipe } from '../pipes/reason.pipe';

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
  protected readonly contactMap = computed(() => {
    const standing = this.members()?.filter((member) => !isDeletedMember(member)) ?? [];
    return new Map(
      [...standing, ...(this.addressBookMembers() ?? [])].map((member) => [member.userAccountId, member]),
    );
  });
  protected readonly areMembersLoaded = computed(() => !!this.members() || this.clubMembers.membersFailed());

  protected readonly search = signal('');
  /** The loaded emails. Undefined until the first page is there, and if that fails. */
  private readonly emails = signal<ForwardedEmail[] | undefined>(undefined);
  protected readonly hasMore = signal(false);
  protected readonly viewEmailList = computed(() => {
    const wanted = normaliseForSearch(this.search().trim());
    return this.emails()?.filter(({ subject, toUserName = '', userAccountId }) => {
      const { firstName = '', lastName = '' } = this.contactMap().get(userAccountId) ?? {};
      return normaliseForSearch(`${subject} ${toUserName} ${firstName} ${lastName}`).includes(wanted);
    });
  });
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
    const list = this.recipientLists()[this.selected()];
    const reason = (item: MailEventItem) => item.reason ?? '';
    return this.isSortedByReason() ? [...list].sort((a, b) => reason(a).localeCompare(reason(b))) : list;
  });
  protected readonly showsReasons = computed(
    () => this.selected() === 'Bounced' || this.selected() === 'NotSent',
  );
  protected readonly counters = computed(() => {
    const email = this.email();
    if (!email) return [];
    const { targetSends, recipientCount, fails, webhookSpamComplaints } = email;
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
    inject(ClubService)
      .currentClubChanges.pipe(takeUntilDestroyed())
      .subscribe(() => {
        this.emails.set(undefined);
        this.hasMore.set(false);
        this.closeEmail();
        this.closeModal();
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

  /** Increases with each change of club, so that `loadMore` recognises answers for the previous club. */
  private clubChangeCount = 0;
  protected readonly loadMore = new Task(async () => {
    for (let round = NaN; round !== this.clubChangeCount;) {
      round = this.clubChangeCount;
      const known = this.emails() ?? [];
      const page = await this.mail.getForwardedEmailsReports(known.length);
      if (!page && known.length) {
        void this.toasts.presentToast('clubTools.mail.failed');
      }
      // Ignore the answer if the person has changed to another club.
      if (!page || round !== this.clubChangeCount) continue;
      this.hasMore.set(page.length === PAGE_SIZE);
      this.emails.set([...known, ...page]);
    }
  });

  protected async loadMoreOnScroll({ target }: Event): Promise<void> {
    await this.loadMore.run();
    await (target as HTMLIonInfiniteScrollElement).complete();
  }

  protected async openBounceData(email: ForwardedEmail, list: MailList = 'Sent'): Promise<void> {
    this.email.set(email);
    this.selected.set(list);
    this.recipientItems.set([]);
    this.stopSelecting();
    await this.readStats(email);
  }

  /** Loads the details of an email. If another one is open by then, they aren't shown. */
  protected async readStats(email: ForwardedEmail): Promise<void> {
    this.isReadingStats.set(true);
    const answer = await this.mail.getEmailEventStats(email);
    const [entry] = answer ?? [];
    // `getEmailEventStats()` has changed the email itself. Replace the list, so that Angular draws it again.
    this.emails.update((emails) => emails && [...emails]);
    if (this.email() !== email) return;

    const items = entry?.items ?? [];
    this.recipientItems.set(items);
    if (items.some(({ userAccountId = 0 }) => !this.contactMap().has(userAccountId))) {
      this.clubMembers.getMembers();
    }
    this.hasFailed.set(!answer || (!!entry && !entry.items));
    this.isReadingStats.set(false);
  }

  protected closeEmail(): void {
    this.email.set(undefined);
    this.stopSelecting();
  }

  protected selectList(list: MailList): void {
    this.selected.set(list);
    this.stopSelecting();
  }

  protected sortBy(): void {
    this.isSortedByReason.update((isSorted) => !isSorted);
  }

  /** Explains why somebody didn't get the email. Without `item`, explains the figures. */
  protected reason(tap: Event, item?: MailEventItem): void {
    tap.stopPropagation();
    const heading = 'clubTools.mail.' + (item ? 'reason' : 'stats');
    const said = item?.deliveryStatus?.description || item?.deliveryStatus?.message;
    const word = item?.reason && this.mail.convertNoSendReason(item.reason);
    void this.moreInfo.moreInfo(tap, {
      heading,
      message: item ? said || word || 'clubTools.mail.noReason' : 'clubTools.mail.statsInfo',
    });
  }

  protected explainNotSent(tap: Event): void {
    tap.stopPropagation();
    const heading = 'clubTools.mail.lists.NotSent';
    void this.moreInfo.moreInfo(tap, { heading, message: 'clubTools.mail.notSentInfo' });
  }

  protected async checkUser(tap: Event, item: MailEventItem): Promise<void> {
    const member = this.contactMap().get(item.userAccountId ?? 0);
    // Only current members can be selected, because nobody else can get a message.
    if (this.mode() === 'select') return member && this.toggleSelected(item);

    const way = await this.sheets.ask(member ? fullName(member) : item.obscuredUserName, {
      view: member && 'clubTools.mail.viewProfile',
      chat: member && 'clubTools.mail.chat',
      info: this.showsReasons() ? 'clubTools.mail.bouncedInfo' : undefined,
    });
    if (way === 'info') {
      this.reason(tap, item);
    }
    if (!member) return;

    const { userAccountId: contactId } = member;
    if (way === 'view') {
      await this.modals.open(contactDetail, { contactId }, sidePanel);
    }
    if (way === 'chat') {
      await this.chatOpener.findAndOpenStandardChat(contactId, true);
    }
  }

  protected isSelected({ id }: MailEventItem): boolean {
    return this.selectedItemIds().has(id);
  }

  private toggleSelected({ id }: MailEventItem): void {
    const chosen = new Set(this.selectedItemIds());
    if (!chosen.delete(id)) {
      chosen.add(id);
    }
    this.selectedItemIds.set(chosen);
  }

  protected toggleChase(): void {
    if (this.mode()) {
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
    const members = this.visibleRecipients().filter(({ userAccountId = 0 }) =>
      this.contactMap().has(userAccountId),
    );
    this.selectedItemIds.set(new Set(members.map(({ id }) => id)));
  }

  /** Writes to the selected people. */
  protected async pushNotifications(): Promise<void> {
    const recipientUserAccounts = this.visibleRecipients().flatMap((item) =>
      this.isSelected(item) ? (this.contactMap().get(item.userAccountId ?? 0) ?? []) : [],
    );
    const inputs = { sendType: 'broadcast', showChoice: true, isModal: true } as const;
    await this.modals.open(broadcastComposer, { ...inputs, recipientUserAccounts }, sidePanel);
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
    if (this.previewedEmail() === email) {
      this.processedStoredContentUrl.set(url);
    }
  }

  protected closeModal(): void {
    this.previewedEmail.set(undefined);
  }
}
