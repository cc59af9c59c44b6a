import { NgComponentOutlet, NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  inject,
  Injector,
  input,
  linkedSignal,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { PortraitService } from '@app/contacts/data/portrait.service';
import { emailPreferences } from '@app/home/home.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import type { MemberSelections } from '@app/shared/data/selection-changes';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { guardianIdsOf, isLive, isWaiting } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { map, timer } from 'rxjs';
import {
  type AdminOption,
  ContactAdminOptionsComponent,
} from '../components/contact-admin-options.component';
import { MemberAvailabilityComponent } from '../components/member-availability.component';
import { MemberCardComponent } from '../components/member-card.component';
import { MemberDataComponent } from '../components/member-data.component';
import { MemberDetailsComponent } from '../components/member-details.component';
import { MemberHeadComponent, type Way } from '../components/member-head.component';
import { MemberSelectionComponent } from '../components/member-selection.component';
import { MemberSupportComponent } from '../components/member-support.component';
import { RelativesListComponent } from '../components/relatives-list.component';
import { UserTimelineComponent } from '../components/user-timeline.component';
import { MemberAdminService } from '../data/member-admin.service';
import { MemberContactService } from '../data/member-contact.service';
import { MemberProfileService } from '../data/member-profile.service';
import { type AdminSource, MemberViewService } from '../data/member-view.service';
import { allocateUser, contactDetail, editContact } from '../member.screens';

type Section = 'profile' | 'payments' | 'stats' | 'isMedical' | 'memberInfo' | 'selection';
type PageSegment = 'profile' | 'allocate' | 'timeline';

/** If the window is wider than this, the member's page doesn't show their fitness data. */
const WIDE = 991;

/** After this time, the tabs are shown even if some data is still missing. */
const PATIENCE = 4000;

/** The section that opens first, depending on where the page was opened. */
const openedFor: Partial<Record<AdminSource, Section>> = {
  selectionManager: 'selection',
  paymentsCenter: 'payments',
  teamPayments: 'payments',
};

/**
 * A member's page, with everything that the reader can do for them. It can be a page of its own, or open beside a list,
 * in a modal or in a stack of pages.
 */
@Component({
  selector: 'app-contact-detail',
  imports: [
    ionic,
    ContactAdminOptionsComponent,
    ContactLabelIconComponent,
    MemberAvailabilityComponent,
    MemberCardComponent,
    MemberDataComponent,
    MemberDetailsComponent,
    MemberHeadComponent,
    MemberSelectionComponent,
    MemberSupportComponent,
    NgComponentOutlet,
    NgTemplateOutlet,
    NotLoadedComponent,
    RelativesListComponent,
    StandardHeaderComponent,
    TranslatePipe,
    UserTimelineComponent,
  ],
  providers: [MemberViewService],
  templateUrl: './contact-detail.page.html',
  styleUrl: './contact-detail.page.css',
})
export class ContactDetailPage extends ModalScreen<void> {
  protected readonly view = inject(MemberViewService);
  private readonly addressBook = inject(AddressBookService);
  protected readonly roles = inject(RoleNamesService);
  private readonly contacting = inject(MemberContactService);
  private readonly administration = inject(MemberAdminService);
  private readonly profiles = inject(MemberProfileService);
  private readonly portraits = inject(PortraitService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS).flatMap(({ member }) => member ?? []);
  protected readonly stack = inject(IonNav, { optional: true });
  protected readonly inModal = !!inject(IonModalToken, { optional: true });

  /** The member's id from the path. */
  readonly userAccountId = input<string>();
  readonly contactId = input<number>();
  /** The member, if the opening page has already loaded them. */
  readonly contact = input<Contact>();
  /** The page is open beside a table of members. */
  readonly adminView = input<boolean>();
  readonly adminSource = input<AdminSource>();
  /** Offers to send the registration form to the member. */
  readonly showRegForm = input<boolean>();
  readonly invoices = input<Invoice[]>();
  /** The matches for which the member can be selected. They come from the table in which teams are selected. */
  readonly selection = input<MemberSelections>();

  /** The address when the page was opened. It may change while this page is open in a modal. */
  private readonly address = this.router.url;
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly fromSearch = !this.inModal && this.address.includes('s/contacts/open');
  protected readonly isPage = !this.inModal && !this.stack;
  /** Where the page was opened. For a page of its own this is ignored, because a link could set any input. */
  private readonly openedFrom = computed(() => (this.isPage ? undefined : this.adminSource()));

  /** False if the member couldn't be loaded, and undefined until this is known. */
  protected readonly loaded = signal<boolean | undefined>(undefined);
  protected readonly newImage = signal(false);
  private readonly chosenSegment = linkedSignal<PageSegment>(() =>
    this.openedFrom() === 'allocate' ? 'allocate' : 'profile',
  );
  private readonly chosenSection = linkedSignal<Section>(
    () => openedFor[this.view.adminSource()] ?? 'profile',
  );
  protected readonly pageSegment = computed(() =>
    this.chosenSegment() === 'timeline' && this.isGone('timeline') ? 'profile' : this.chosenSegment(),
  );
  protected readonly currentSection = computed(() =>
    this.isGone(this.chosenSection()) ? 'profile' : this.chosenSection(),
  );
  /**
   * While a team is being selected, only the member's matches are shown, because there is little room beside the table.
   */
  protected readonly picksOnly = computed(
    () => this.view.isPicking() && this.currentSection() === 'selection',
  );
  private readonly timeline = viewChild(UserTimelineComponent);
  protected readonly optionsFrom = signal<Event | undefined>(undefined);

  protected readonly payments = this.panel('payments');
  protected readonly stats = this.panel('stats');
  protected readonly fitness = this.panel('fitness');
  private readonly canAddFamily = this.slots.some(({ addRelative }) => addRelative);
  /** Whether the reader can add relatives. Children with a guardian in the club can't do this themselves. */
  protected readonly addsFamily = computed(() => {
    const { view } = this;
    const guardians = guardianIdsOf(view.contact() ?? {}, view.currentClub().addressBookId);
    const isCared = view.myAccount() && view.isMinor() && guardians.length > 0;
    return this.canAddFamily && view.isOwner() && !isCared;
  });

  /** Whether the reader can edit the profile. */
  protected readonly canEdit = computed(() => {
    const { view } = this;
    if (view.isOwner()) return true;
    if (view.isContactAccount() && view.isManager()) return true;
    return !view.isVerifiedElsewhere() && view.adminView() && !view.isPicking() && view.seesAnswers();
  });
  protected readonly pageSegments = computed<PageSegment[]>(() => {
    const { view } = this;
    const showTimeline = view.isManager() || view.adminSource() === 'membersCenter';
    if (!showTimeline || view.isPicking()) return [];
    const allocates = view.adminSource() === 'allocate' && !view.isDeleted();
    return ['profile', ...(allocates ? (['allocate'] as const) : []), 'timeline'];
  });
  protected readonly sections = computed<Section[]>(() => {
    const { view } = this;
    if (view.isPicking()) return view.isManager() ? ['selection', 'profile'] : [];

    const isLive = !view.isDeleted();
    const stats: Section[] = isLive && this.stats() ? ['stats'] : [];
    const asked = !!view.answers()?.length;
    const isAboutMoney = view.adminSource() === 'teamPayments';
    if (!view.inAdminCentre() && !isAboutMoney && !(asked && (view.isManager() || view.isOwner()))) {
      return stats.length && !view.adminView() ? ['profile', ...stats] : [];
    }
    return [
      'profile',
      ...(this.payments() && this.seesPayments() ? (['payments'] as const) : []),
      ...stats,
      ...(isLive && view.hasEmergency() ? (['isMedical'] as const) : []),
      ...(isLive && asked ? (['memberInfo'] as const) : []),
    ];
  });
  /** All tabs in a single row: first the sections of the profile, and then the other pages. */
  protected readonly tabs = computed<(Section | PageSegment)[]>(() => {
    const sections = this.sections().length ? this.sections() : (['profile'] as const);
    return [...sections, ...this.pageSegments().filter((segment) => segment !== 'profile')];
  });
  private readonly isPatient = toSignal(timer(PATIENCE).pipe(map(() => false)), { initialValue: true });
  /** True while the tabs are loading. They all appear together, in a space that is already reserved for them. */
  protected readonly awaitsTabs = computed(
    () => this.isPatient() && (!this.view.isReaderKnown() || this.view.awaitsAnswers()),
  );
  protected readonly tab = computed(() =>
    this.pageSegment() === 'profile' ? this.currentSection() : this.pageSegment(),
  );
  private readonly seesPayments = computed(() => {
    const source = this.view.adminSource();
    // Only people who can manage payments can open these two pages, so no further check is necessary.
    if (source === 'teamPayments' || source === 'paymentsCenter') return true;
    const byRight = this.view.inAdminCentre() || source === 'eventDetail';
    const { view } = this;
    return byRight && view.isVoucherAdministrator() && (view.canManagePayments() || view.isOwner());
  });

  private readonly labels = inject(ContactLabelService);
  protected readonly clubRoles = toSignal(inject(ClubRolesService).watchClubRoles());
  protected readonly labelTree = toSignal(
    this.labels.currentContactLabels.pipe(
      map((labels) => labels && this.labels.flattenLabelTree(false, false, labels)),
    ),
  );

  protected readonly plays = computed(
    () => !!this.view.contact()?.addressLabels.some((place) => isLive(place) && place.clubRole.isPlayer),
  );
  protected readonly showsAvailability = computed(
    () =>
      this.plays() &&
      !this.view.isSupport() &&
      !this.view.isDeleted() &&
      !this.view.isWaiting() &&
      (this.view.isManager() || this.view.isOwner()),
  );
  /**
   * Whether to show the medical answers. Managers see this section only if there are any, but the family and
   * administrators can also answer open questions.
   */
  protected readonly showsMedical = computed(() => {
    const { view } = this;
    const isKept = !!view.contact()?.address.hasMedicalData && view.seesAnswers();
    const isOpen = view.isOwner() || (view.isVoucherAdministrator() && view.seesAnswers());
    return (isKept || isOpen) && (view.awaitsAnswers() || view.hasEmergency());
  });
  /** Steps are counted by phones, so a wide page doesn't show them. */
  protected readonly showsFitness = computed(
    () => (!this.isPage || innerWidth <= WIDE) && !this.view.isPicking() && !this.view.isDeleted(),
  );
  /** The member's shirt number and position. While a team is being selected, it also includes their age. */
  protected readonly position = computed(() => {
    const { address, dob } = this.view.contact() ?? {};
    const { shirtNo = '', position = '' } = address?.position ?? {};
    const isKnown = this.picksOnly() && this.view.age() !== 'Unknown';
    return [
      { name: 'shirtNo', value: shirtNo },
      { name: 'position', value: position },
      { name: 'age', value: isKnown ? this.view.age() : '', note: dob },
    ].filter(({ value }) => value);
  });
  protected readonly families = computed(() => {
    const kinds = [
      { kind: 'dependants', heading: 'contactDetail.dependantHeading' },
      { kind: 'guardians', heading: 'contactDetail.guardianHeading' },
    ] as const;
    const isShown = !this.view.isPicking() && !this.view.isDeleted();
    return isShown ? kinds.filter(({ kind }) => this.view[kind]().length) : [];
  });
  /** The notifications and emails that the member wants to get from the club. */
  protected readonly preferences = computed(() => {
    const { address, notificationSettings } = this.view.contact() ?? {};
    const stopped = (time = -1) => time > 0;
    return [
      { key: 'app', word: 'reduced', off: stopped(notificationSettings?.brivelSettings?.silent) },
      { key: 'mail', word: 'stopped', off: stopped(address?.stopBrivelMailTimestamp) },
      { key: 'summary', word: 'stopped', off: stopped(address?.stopBrivelSummaryEmailTimestamp) },
      { key: 'prompts', word: 'stopped', off: stopped(address?.stopEventPrompts) },
    ];
  });
  protected readonly canWait = computed(() => {
    const contact = this.view.contact();
    return (
      !!this.view.currentClub().registrationSettings?.waitingRoom &&
      !!contact &&
      !isWaiting(contact) &&
      !this.view.myAccount()
    );
  });
  protected readonly panelInputs = computed(() => ({
    userAccountId: this.view.contactId(),
    currentUser: this.view.currentUser(),
    adminSource: this.view.adminSource(),
    currentClub: this.view.currentClub(),
    contactLabels: this.view.contactLabels() ?? [],
    userAccount: this.view.contact(),
    invoices: this.invoices(),
  }));

  constructor() {
    super();
    effect(() => {
      this.view.adminView.set(!this.isPage && !!this.adminView());
      this.view.given.set(this.contact());
      const source = this.address.includes('teamPayments') ? 'teamPayments' : '';
      this.view.adminSource.set(this.openedFrom() ?? source);
      this.view.contactId.set(
        this.contact()?.userAccountId ?? this.contactId() ?? (Number(this.userAccountId()) || 0),
      );
    });
    effect(() => {
      const id = this.view.contactId();
      if (id) {
        untracked(() => void this.load(id));
      }
    });
  }

  protected async load(id = this.view.contactId()): Promise<void> {
    this.loaded.set(undefined);
    const asked = this.addressBook.getContactSync(id, true) ?? this.addressBook.requestContact(id);
    const member = await Promise.resolve(asked).catch((error) => {
      if (!(error instanceof RequestError)) throw error;
      return false as const;
    });
    if (this.view.contactId() !== id) return;

    // The address book will only have the new data a moment later.
    if (member) {
      this.view.given.set(member);
    }
    this.loaded.set(member !== false);
    void this.addressBook.updateUserActivity([id]);
  }

  protected segmentChanged(tab: unknown): void {
    const isSegment = tab === 'timeline' || tab === 'allocate';
    this.chosenSegment.set(isSegment ? tab : 'profile');
    if (!isSegment) {
      this.chosenSection.set(tab as Section);
    }
  }

  /** Whether the reader can't see this tab any more, for example because they have lost their role as a coach. */
  private isGone(tab: Section | PageSegment): boolean {
    // The medical section can be opened with its badge, even if it has no tab.
    if (this.awaitsTabs() || this.view.isPicking() || (tab === 'isMedical' && this.view.hasEmergency()))
      return false;
    return !this.tabs().includes(tab);
  }

  protected async startNew(contact: Contact, way: Way): Promise<void> {
    if (way === 'chat') return this.contacting.chat(contact, !this.isPage);
    if (way === 'tel') return this.contacting.call(contact);

    const isEmail = way === 'email';
    const sent = await (isEmail ? this.contacting.email(contact) : this.contacting.doEmailTracked(contact));
    if (!sent) return;
    if (this.timeline()) {
      this.timeline()?.reLoadTimeline();
    } else {
      this.chosenSegment.set('timeline');
    }
  }

  protected call(contact: Contact, number: string): Promise<void> {
    return this.contacting.call(contact, number);
  }

  protected resendInvite(contact: Contact): Promise<void> {
    return this.contacting.resendInvite(contact);
  }

  protected async getImage(contact: Contact, file: HTMLInputElement): Promise<void> {
    if (!(await this.portraits.getImage(file, contact))) return;
    this.drawAfresh();
  }

  protected async adminOptions(contact: Contact, option: AdminOption): Promise<void> {
    this.optionsFrom.set(undefined);
    const work: Record<AdminOption, () => unknown> = {
      editContact: () => this.editContact(contact),
      makeAdmin: () => this.administration.makeAdmin(contact),
      revokeAdmin: () => this.administration.revokeAdmin(contact),
      assume: () => this.administration.assume(contact),
      active: () => this.profiles.makeActive(contact),
      emailPrefs: () => this.showEmailPrefs(contact),
      regForm: () => this.paneMessages.rightBarMessages.next({ action: 'emailRegForm', contact }),
    };
    await work[option]();
  }

  protected async editContact({ userAccountId }: Contact): Promise<void> {
    if (this.view.adminView() && this.stack) {
      await this.stack.push(await editContact(), { contactId: userAccountId });
      return;
    }
    await this.modals.open(editContact, { contactId: userAccountId }, sidePanel);
    this.drawAfresh();
  }

  protected async editTeamsGroups({ userAccountId }: Contact): Promise<void> {
    const adminsOnly = this.view.currentClub().clientSettings?.['squadsAdminOnly'];
    if (adminsOnly && !this.view.isVoucherAdministrator()) {
      return this.toasts.presentToast('contacts.newOnly', 'contacts.squadsDisabled');
    }
    await this.modals.open(
      allocateUser,
      { userAccountId, adminView: this.view.adminView() },
      { cssClass: 'modal-fullscreen-center' },
    );
  }

  protected async showEmailPrefs(contact: Contact): Promise<void> {
    const changed = await this.modals.open(
      emailPreferences,
      { targetContact: contact, isAdmin: true },
      { backdropDismiss: false },
    );
    if (changed) {
      await this.addressBook.getMissingContact(contact.userAccountId, true);
    }
  }

  /**
   * Whether the reader can link any members as a family. Administrators can do this beside the table of all members.
   */
  protected linksFamilies(): boolean {
    const { view } = this;
    return view.adminSource() === 'membersCenter' && view.isVoucherAdministrator() && !view.isDeleted();
  }

  protected async addFamily(contact: Contact): Promise<void> {
    if (this.linksFamilies()) {
      return this.paneMessages.rightBarMessages.next({ action: 'reviewFamily', contact });
    }
    if (!isWaiting(this.view.currentUser())) {
      await this.slots.find(({ addRelative }) => addRelative)?.addRelative?.(this.injector, contact);
      return;
    }
    await this.alerts.showMessage('contactDetail.family.unable', 'contactDetail.family.waiting');
    await this.close();
    await this.navigation.navigateRoot('/app/dashboard');
  }

  protected async openRelative(contactId: number): Promise<void> {
    if (this.stack) {
      await this.stack.push(ContactDetailPage, { contactId });
    } else if (this.inModal || this.view.adminSource() === 'allocate') {
      await this.modals.open(contactDetail, { contactId });
      // The relative's page may have changed this member, too.
      void this.addressBook.getMissingContact(this.view.contactId(), true);
    } else {
      const [, list = '/app/contacts'] =
        /^(.*\/contacts(?:\/[^/]+)?)\/open(?:-md)?\//.exec(this.router.url) ?? [];
      await this.navigation.navigateForward(`${list}/${this.isMobile ? 'open' : 'open-md'}/${contactId}`);
    }
  }

  protected async deleteMember(contact: Contact): Promise<void> {
    if (!(await this.administration.deleteMember(contact, this.view.contactLabels() ?? []))) return;
    await this.toasts.presentToast('contactDetail.deleteMem.done');
    await this.onCancel();
  }

  protected copyLoginDetails(contact: Contact): Promise<void> {
    return this.administration.copyLoginDetails(contact);
  }

  /** Opens the calendar with all events to which the member is invited. */
  protected async openCalendar({ userAccountId }: Contact): Promise<void> {
    await this.close();
    await this.navigation.navigateForward(
      this.view.myAccount() ? '/app/events' : `/app/events/${userAccountId}`,
    );
  }

  protected async makeWaiting(contact: Contact): Promise<void> {
    const about = this.language.text('contactDetail.makeWaitingText', { name: contact.firstName });
    if (!(await this.alerts.confirm('contactDetail.makeWaiting', about, 'contactDetail.makeWaitingNow')))
      return;
    await this.profiles.makeWaiting(contact);
  }

  protected async onCancel(): Promise<void> {
    const hasMoves =
      this.view.adminSource() === 'selectionManager' && this.paneMessages.hasUnconfirmedChanges();
    if (hasMoves && !(await this.alerts.confirmDiscard())) return;

    const tables = ['selectionManager', 'membersCenter', 'paymentsCenter'];
    const isBesideTable = tables.includes(this.view.adminSource());
    if (this.view.adminView() && isBesideTable) {
      this.paneMessages.rightBarMessages.next({ action: 'clearSelection' });
    }
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
    } else if (this.inModal) {
      await this.close();
    } else {
      await this.leave();
    }
  }

  /** Returns to the previous page, or to the list from which the member was opened. */
  private async leave(): Promise<void> {
    const before = this.router.url;
    const list = before.replace(/\/open(-md)?\/.*$/, '');
    if (this.isMobile) {
      await this.navigation.pop().catch(() => undefined);
    }
    if (this.router.url === before) {
      await this.navigation.navigateRoot(list);
    }
  }

  private drawAfresh(): void {
    this.newImage.set(true);
    setTimeout(() => this.newImage.set(false), 500);
  }

  private panel(name: 'payments' | 'stats' | 'fitness') {
    const load: Panel | undefined = this.slots.find((slot) => slot[name])?.[name];
    return load ? lazySignal(load) : signal(undefined).asReadonly();
  }
}
