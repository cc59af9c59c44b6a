import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { NgTemplateOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  Injector,
  input,
  output,
  signal,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ContactRowComponent } from '@app/shared/components/contact-row.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { SkipListComponent } from '@app/shared/components/skip-list.component';
import { createListBackHandler } from '@app/shared/data/go-back';
import { rowHeight } from '@app/shared/data/row-height';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { fullName, isLive } from '@common/members';
import { withTimeout } from '@common/wait';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { RefresherCustomEvent } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, of, startWith, switchMap } from 'rxjs';
import { ShirtNumberComponent } from '../components/shirt-number.component';
import { contactsFilter, memberPicker } from '../contacts.screens';
import { AddContactService } from '../data/add-contact.service';
import { AddressBookService } from '../data/address-book.service';
import { ContactLabelService } from '../data/contact-label.service';
import { ContactUtilsService } from '../data/contact-utils.service';
import { ContactsListService } from '../data/contacts-list.service';
import { GroupMembersService } from '../data/group-members.service';
import { filterMembers, memberSearch, sortForSupport, type SupportSort } from '../data/member-list';

/** How many milliseconds the refresh indicator waits for a sync. */
const PATIENCE = 10_000;
/** If the list is pulled down this much further than necessary, all members are loaded again. */
const BIG_PULL = 1.8;

/** Lists the members of the club, of a team or group, or the club's administrators. */
@Component({
  selector: 'app-contacts',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactRowComponent,
    LoadingStateComponent,
    NgTemplateOutlet,
    ShirtNumberComponent,
    SkipListComponent,
    TranslatePipe,
  ],
  templateUrl: './contacts.page.html',
  styleUrl: './contacts.page.css',
})
export class ContactsPage {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labelService = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly groups = inject(GroupMembersService);
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);
  private readonly adding = inject(AddContactService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly resolution = inject(ResolutionService);
  private readonly injector = inject(Injector);
  private readonly waitingRoom = actionOf(inject(AREA_SLOTS), 'waitingRoom');

  /** True if the list is a part of another page. */
  readonly inline = input(false, { transform: booleanAttribute });
  /** The id of a team or group, or "contactAdmins" for the administrators. Without it, the list has the whole club. */
  readonly groupId = input<string | number>();
  /** Emits the number of members after some were added. */
  readonly memberCount = output<number>();

  /** Doesn't change while the page is open, because the addresses that a tap opens depend on it. */
  private readonly isWide = innerWidth > this.resolution.MOBILE_WIDTH;
  protected readonly hasPanes = computed(() => !this.inline() && this.isWide);
  private readonly url = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => urlAfterRedirects),
      startWith(this.router.url),
    ),
    { initialValue: '' },
  );
  /** The id of the member who is open beside the list, or 0. */
  protected readonly openId = computed(() => Number(/\/open-md\/(\d+)/.exec(this.url())?.[1] ?? 0));
  /**
   * Whether the page has a back button. It needs one if another page has opened it, and on a phone, where it has no
   * tab.
   */
  protected readonly hasWayBack = this.router.url.includes('/s/contacts') || !this.isWide;
  protected readonly back = createListBackHandler(() =>
    this.isWide || this.groupId() ? '/app/contacts' : '/app/dashboard',
  );

  protected readonly isSupportUser = this.account.isSupportUser();
  /** The rows are higher for support staff, because they have another line. */
  protected readonly rowHeight = rowHeight(24, this.isSupportUser ? 64 : 44);
  private readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  private readonly currentClub = toSignal(this.account.clubService.currentClub, { initialValue: noClub });
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  private readonly everybody = toSignal(inject(ContactsListService).members);
  private readonly complete = toSignal(this.addressBook.full2022AddressBookReady);

  protected readonly adminsOnly = computed(() => this.groupId() === 'contactAdmins');
  protected readonly group = computed(() => {
    const id = Number(this.groupId());
    return this.labels()?.find((label) => label.contactLabelId === id);
  });
  protected readonly isManager = computed(() => {
    const { addressLabels } = this.currentUser();
    const group = this.group();
    return (
      !!group &&
      isLive(group) &&
      this.labelService.isContactLabelManager(addressLabels, [group.contactLabelId], this.currentUser())
    );
  });

  /** Whether the person can add people to the club. Only the list of the whole club offers this. */
  protected readonly canInvite = computed(() => !this.groupId() && this.rights().canManageMembers);

  private readonly filter = computed(() => this.contactUtils.setFirstContactsFilter(this.currentUser()));
  /** The members of this list in their order, or undefined while they load. */
  protected readonly contacts = computed(() => {
    const everybody = this.everybody();
    const labels = this.labels();
    if (!everybody || !labels) return undefined;

    const group = this.group();
    // The group belongs to a past season, or doesn't exist.
    if (!group && this.groupId() && !this.adminsOnly()) return [];

    const listed = group
      ? everybody.filter(({ addressLabels }) =>
          addressLabels.some((place) => isLive(place) && place.contactLabelId === group.contactLabelId),
        )
      : this.adminsOnly()
        ? // People look here for somebody to ask, so the list doesn't contain themselves.
          everybody.filter(
            ({ voucherAdministrator, userAccountId }) =>
              voucherAdministrator && userAccountId !== this.currentUser().userAccountId,
          )
        : filterMembers(everybody, this.filter());
    if (group?.displayTeam) return this.contactUtils.sortPlayers(listed, group.contactLabelId);
    return group || this.adminsOnly() ? this.contactUtils.sortContacts(listed) : listed;
  });
  /** How many members the filter hides. The person may have set it weeks ago, so the page has to tell them. */
  protected readonly filteredOut = computed(() =>
    this.groupId() || this.stillLoading() ? 0 : this.everybody()!.length - this.contacts()!.length,
  );
  protected readonly withTeams = computed(() =>
    this.contactUtils.teamsNamer(this.labels() ?? [], this.currentClub().addressBookId, {
      byPost: this.adminsOnly(),
    }),
  );
  private readonly finder = computed(() =>
    memberSearch(this.contactUtils.teamsTeller(this.labels() ?? [], this.currentClub().addressBookId)),
  );
  /** All members by their id, to name the family of somebody in a team, such as "Mother of Ann Lee". */
  protected readonly byId = computed(
    () =>
      new Map(
        this.group() ? this.everybody()?.map((contact) => [contact.userAccountId, contact]) : undefined,
      ),
  );
  protected readonly stillLoading = computed(() => !this.contacts() || !this.complete());
  protected readonly alone = computed(
    () => this.canInvite() && !this.stillLoading() && this.everybody()!.length < 2,
  );
  /** The first people may be waiting to be accepted into a new club. */
  protected readonly waiting = toSignal(
    toObservable(this.alone).pipe(switchMap((alone) => (alone ? this.labelService.whoWaits : of([])))),
  );

  protected readonly currentSearch = signal('');
  protected readonly lastSort = signal<SupportSort>('lastActive');
  protected readonly viewContacts = computed(() => {
    const contacts = this.contacts() ?? [];
    const sorted = this.isSupportUser ? sortForSupport(contacts, this.lastSort()) : contacts;
    return this.finder().find(sorted, this.currentSearch());
  });
  protected readonly doingBigPull = signal(false);
  protected readonly updateMessage = signal('');

  constructor() {
    const actions = inject(UserActionService);
    effect(() => {
      if (this.viewContacts().length >= 5) {
        actions.recordOnce('hasMembers');
      }
    });
    this.addressBook.awaited.next(true);
    inject(DestroyRef).onDestroy(() => this.addressBook.awaited.next(false));
  }

  protected readonly byAccount = (_: number, { userAccountId }: Contact) => userAccountId;

  protected willSearch(): void {
    void this.finder().prepare(this.contacts() ?? []);
  }

  protected search(text: string): void {
    this.currentSearch.set(text);
    const id = text.trim();
    // Support staff can search for anybody by their id, in any club.
    if (this.isSupportUser && /^\d{7,}$/.test(id) && !this.viewContacts().length) {
      void this.addressBook.getMissingSupportContact(Number(id), true);
    }
  }

  protected async openContact({ userAccountId }: Contact): Promise<void> {
    if (this.inline()) {
      // The area `member` imports from this one, so it can only be loaded when it is needed.
      const { contactDetail } = await import('@app/member/member.screens');
      await this.modals.open(contactDetail, { contactId: userAccountId });
      return;
    }
    const list = this.url()
      .replace(/[?#].*$/, '')
      .replace(/\/open(-md)?\/.*$/, '');
    if (this.isWide) {
      await this.navigation.navigateRoot(`${list}/open-md/${userAccountId}`, {
        animated: false,
        // The browser's back button leads to the list, however many members were opened.
        replaceUrl: !!this.openId(),
      });
    } else {
      await this.navigation.navigateForward(`${list}/open/${userAccountId}`);
    }
  }

  protected pulled({ target }: Event): void {
    void (target as HTMLIonRefresherElement)
      .getProgress()
      .then((progress) => this.doingBigPull.set(progress > BIG_PULL));
  }

  protected async refresh({ target }: RefresherCustomEvent): Promise<void> {
    // A long pull loads all members again, so only those that have really changed are counted.
    const before = new Map(
      this.addressBook
        .getViewAddressBook()
        .map(({ userAccountId, lastEditedTimestamp }) => [userAccountId, lastEditedTimestamp]),
    );
    const changed = await withTimeout(this.addressBook.wsSyncAddressBook(!this.doingBigPull()), PATIENCE);
    await target.complete();
    this.doingBigPull.set(false);
    if (!changed) return;

    const { userAccountId } = this.currentUser();
    const count = changed.filter(
      (contact) =>
        contact.userAccountId !== userAccountId &&
        before.get(contact.userAccountId) !== contact.lastEditedTimestamp,
    ).length;
    const text = count ? 'contactsPage.xNewContacts' : 'contactsPage.noNew';
    this.updateMessage.set(this.language.text(text, { count }));
    setTimeout(() => this.updateMessage.set(''), 2000);
  }

  protected async sortOptions(): Promise<void> {
    const filter = await this.modals.open(contactsFilter, { filter: this.filter() }, bottomSheet);
    if (filter) {
      await this.addressBook.saveContactsFilter(filter);
    }
  }

  protected async showEverybody(): Promise<void> {
    const everybody = { filterAge: 'All', showInvited: true, showGuardians: true } as const;
    await this.addressBook.saveContactsFilter({ ...this.filter(), ...everybody });
  }

  private async allocate({ userAccountId }: Contact): Promise<void> {
    const { allocateUser } = await import('@app/member/member.screens');
    await this.modals.open(allocateUser, { userAccountId });
  }

  protected async moreOptions(contact: Contact): Promise<void> {
    const user = fullName(contact);
    const way = await this.sheets.ask(this.language.text('events.detail.userOptions', { user }), {
      view: 'contacts.viewContact',
      roles: 'contacts.editRoles',
      remove: { text: 'contacts.remove', role: 'destructive' },
    });
    if (way === 'view') {
      await this.openContact(contact);
    }
    if (way === 'roles') {
      await this.allocate(contact);
    }
    if (way === 'remove') {
      await this.remove(contact);
    }
  }

  protected async remove(contact: Contact): Promise<void> {
    const group = this.group();
    if (group) {
      await this.groups.remove(contact, group.contactLabelId);
    }
  }

  protected async addTeamMember(): Promise<void> {
    const group = this.group();
    if (!group) return;

    const { clientSettings } = this.currentClub();
    if (clientSettings?.['squadsAdminOnly'] && !this.rights().clubAdmin) {
      void this.toasts.presentToast('contacts.newOnly', 'contacts.squadsDisabled');
      return this.addNew(group);
    }

    const picked = await this.modals.open(memberPicker, {
      action: 'addToTeam',
      allowMultiple: true,
      parentSectionContactLabelIds: [group.parentSectionContactLabelId],
      excludedContacts: (this.contacts() ?? []).map(({ userAccountId }) => userAccountId),
    });
    if (picked === 'selectedNew') return this.addNew(group);
    if (typeof picked !== 'object') return;

    await this.groups.add(picked.contacts, group.contactLabelId);
    this.memberCount.emit(this.contacts()?.length ?? 0);
  }

  protected async letIn(): Promise<void> {
    await this.waitingRoom?.(this.injector);
    this.labelService.forgetWaiting();
  }

  /** Adds somebody who isn't in the club yet. */
  protected async addNew(group?: ContactLabel): Promise<void> {
    await this.adding.showOptions(group, () => this.memberCount.emit(this.contacts()?.length ?? 0));
  }
}
