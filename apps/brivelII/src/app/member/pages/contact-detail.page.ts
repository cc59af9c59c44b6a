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
import { type AdminSource, AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { PortraitService } from '@app/contacts/data/portrait.service';
import { emailPreferences } from '@app/home/home.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import type { MemberSelections } from '@app/shared/data/selection-changes';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { slotPanel } from '@app/shared/slot-panel';
import { fullName, guardianIdsOf, isLive, isWaiting } from '@common/members';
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
import { type ContactMethod, MemberHeadComponent } from '../components/member-head.component';
import { MemberSelectionComponent } from '../components/member-selection.component';
import { MemberSupportComponent } from '../components/member-support.component';
import { RelativesListComponent } from '../components/relatives-list.component';
import { UserTimelineComponent } from '../components/user-timeline.component';
import { FamilyLinksService } from '../data/family-links.service';
import { MemberAdminService } from '../data/member-admin.service';
import { MemberContactService } from '../data/member-contact.service';
import { MemberProfileService } from '../data/member-profile.service';
import { MemberViewService } from '../data/member-view.service';
import { allocateUser, contactDetail, editContact } from '../member.screens';

type Section = 'profile' | 'payments' | 'stats' | 'isMedical' | 'memberInfo' | 'selection';
type PageSegment = 'profile' | 'allocate' | 'timeline';

/** If the window is wider than this, the member's page doesn't show their fitness data. */
const MAX_FITNESS_WIDTH_PX = 991;

/** How long a placeholder is shown in place of the member's picture, so that the new picture is loaded. */
const PICTURE_RELOAD_MS = 500;

/** After this time, the tabs are shown even if some data is still missing. */
const TABS_TIMEOUT_MS = 4000;

/** The section that opens first, depending on where the page was opened. */
const FIRST_SECTIONS: Partial<Record<AdminSource, Section>> = {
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
  private readonly familyLinks = inject(FamilyLinksService);
  private readonly rights = inject(RightsService).rights;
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
  /** True if the page is open beside a table of members. */
  readonly adminView = input<boolean>();
  readonly adminSource = input<AdminSource>();
  /** Offers to send the registration form to the member. */
  readonly showRegForm = input<boolean>();
  readonly invoices = input<Invoice[]>();
  /** The matches for which the member can be selected. They come from the table in which teams are selected. */
  readonly selection = input<MemberSelections>();

  /** The app's address when the page was opened. It may change while this page is open in a modal. */
  private readonly initialUrl = this.router.url;
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly fromSearch = !this.inModal && this.initialUrl.includes('s/contacts/open');
  /** True if this is a page of its own, and not part of a modal or of a stack of pages. */
  protected readonly isPage = !this.inModal && !this.stack;
  /** Where the page was opened. A page of its own ignores this input, because a link could set it to anything. */
  private readonly openedFrom = computed(() => (this.isPage ? undefined : this.adminSource()));

  /** False if the member couldn't be loaded, and undefined until this is known. */
  protected readonly loaded = signal<boolean | undefined>(undefined);
  protected readonly newImage = signal(false);
  private readonly selectedSegment = linkedSignal<PageSegment>(() =>
    this.openedFrom() === 'allocate' ? 'allocate' : 'profile',
  );
  private readonly selectedSection = linkedSignal<Section>(
    () => FIRST_SECTIONS[this.view.adminSource()] ?? 'profile',
  );
  protected readonly pageSegment = computed(() => {
    const selectedSegment = this.selectedSegment();
    const hasLostTimeline = selectedSegment === 'timeline' && this.isTabUnavailable('timeline');
    return hasLostTimeline ? 'profile' : selectedSegment;
  });
  protected readonly currentSection = computed(() =>
    this.isTabUnavailable(this.selectedSection()) ? 'profile' : this.selectedSection(),
  );
  /**
   * While a team is being selected, only the member's matches are shown, because there is little room beside the table.
   */
  protected readonly showsOnlySelection = computed(
    () => this.view.isSelectingTeam() && this.currentSection() === 'selection',
  );
  private readonly timeline = viewChild(UserTimelineComponent);
  protected readonly optionsClickEvent = signal<Event | undefined>(undefined);

  protected readonly payments = slotPanel(({ member }) => member?.payments);
  protected readonly stats = slotPanel(({ member }) => member?.stats);
  protected readonly fitness = slotPanel(({ member }) => member?.fitness);
  private readonly hasRelativeForm = this.slots.some(({ addRelative }) => addRelative);
  /** Whether the reader can add relatives. Children with a guardian in the club can't do this themselves. */
  protected readonly canAddRelatives = computed(() => {
    const { view } = this;
    const guardianIds = guardianIdsOf(view.contact() ?? {}, view.currentClub().addressBookId);
    const isChildWithGuardian = view.myAccount() && view.isMinor() && guardianIds.length > 0;
    return this.hasRelativeForm && view.isOwner() && !isChildWithGuardian;
  });

  /** Whether the reader decides who the guardians of this child are. */
  protected readonly canConfirmGuardians = computed(
    () => this.rights().canEditAllDetails && this.view.isMinor() && !this.view.isOwner(),
  );

  /** Whether the reader can edit the profile. */
  protected readonly canEdit = computed(() => {
    const { view } = this;
    if (view.isOwner()) return true;

    const isManagedByClub = view.hasNeverOpenedClub() && view.canManageMember();
    if (isManagedByClub) return true;

    const isAdministrator = view.adminView() && view.canSeeAnswers() && view.canManageMember();
    return isAdministrator && !view.isVerifiedInAnotherClub() && !view.isSelectingTeam();
  });
  protected readonly pageSegments = computed(() => {
    const { view } = this;
    const showTimeline = view.isManager() || view.adminSource() === 'membersCenter';
    if (!showTimeline || view.isSelectingTeam()) return [];

    const segments: PageSegment[] = ['profile'];
    if (view.adminSource() === 'allocate' && !view.isDeleted()) {
      segments.push('allocate');
    }
    segments.push('timeline');
    return segments;
  });
  protected readonly sections = computed(() => {
    const { view } = this;
    const sections: Section[] = [];
    if (view.isSelectingTeam()) {
      if (view.isManager()) {
        sections.push('selection', 'profile');
      }
      return sections;
    }

    const isCurrentMember = !view.isDeleted();
    const hasStats = isCurrentMember && !!this.stats();
    if (!this.hasAllSections()) {
      if (hasStats && !view.adminView()) {
        sections.push('profile', 'stats');
      }
      return sections;
    }

    sections.push('profile');
    if (this.payments() && this.canSeePayments()) {
      sections.push('payments');
    }
    if (hasStats) {
      sections.push('stats');
    }
    if (isCurrentMember && view.hasEmergency()) {
      sections.push('isMedical');
    }
    if (isCurrentMember && view.answers()?.length) {
      sections.push('memberInfo');
    }
    return sections;
  });
  /** All tabs in a single row: first the sections of the profile, and then the other pages. */
  protected readonly tabs = computed<(Section | PageSegment)[]>(() => {
    const sections = this.sections().length ? this.sections() : (['profile'] as const);
    const otherPages = this.pageSegments().filter((segment) => segment !== 'profile');
    return [...sections, ...otherPages];
  });
  /** True until the tabs are shown even without all data. */
  private readonly isWaitingForTabs = toSignal(timer(TABS_TIMEOUT_MS).pipe(map(() => false)), {
    initialValue: true,
  });
  /** True while the tabs are loading. They all appear together, in a space that is already reserved for them. */
  protected readonly areTabsLoading = computed(
    () => this.isWaitingForTabs() && (!this.view.areRightsLoaded() || this.view.isLoadingAnswers()),
  );
  protected readonly currentTab = computed(() =>
    this.pageSegment() === 'profile' ? this.currentSection() : this.pageSegment(),
  );
  private readonly canSeePayments = computed(() => {
    const { view } = this;
    const source = view.adminSource();
    // Only people who can manage payments can open the pages for payments, so no further check is necessary.
    if (source === 'teamPayments' || source === 'paymentsCenter') return true;

    const hasPaymentsTab = view.inAdminCentre() || source === 'eventDetail';
    const canSeeInvoices = view.canManagePayments() || view.isOwner();
    return hasPaymentsTab && view.isAdministrator() && canSeeInvoices;
  });

  private readonly labels = inject(ContactLabelService);
  protected readonly clubRoles = toSignal(inject(ClubRolesService).watchClubRoles());
  protected readonly flatContactLabels = toSignal(
    this.labels.currentContactLabels.pipe(
      map((labels) => labels && this.labels.flattenLabelTree(false, false, labels)),
    ),
  );

  protected readonly isPlayer = computed(
    () => !!this.view.contact()?.addressLabels.some((place) => isLive(place) && place.clubRole.isPlayer),
  );
  protected readonly showsAvailability = computed(() => {
    const { view } = this;
    const isActivePlayer = this.isPlayer() && !view.isDeleted() && !view.isWaiting();
    const canSeeReplies = view.isManager() || view.isOwner();
    return isActivePlayer && canSeeReplies && !view.isSupport();
  });
  /**
   * Whether to show the medical answers. Managers see this section only if there are any, but the family and
   * administrators can also answer open questions.
   */
  protected readonly showsMedicalSection = computed(() => {
    const { view } = this;
    const hasMedicalAnswers = !!view.contact()?.address.hasMedicalData;
    const canSeeExistingAnswers = hasMedicalAnswers && view.canSeeAnswers();
    const canAnswerQuestions = view.isOwner() || (view.isVoucherAdministrator() && view.canSeeAnswers());
    const hasQuestions = view.isLoadingAnswers() || view.hasEmergency();
    return hasQuestions && (canSeeExistingAnswers || canAnswerQuestions);
  });
  /** Steps are counted by phones, so a wide page doesn't show them. */
  protected readonly showsFitness = computed(() => {
    const isWidePage = this.isPage && innerWidth > MAX_FITNESS_WIDTH_PX;
    return !isWidePage && !this.view.isSelectingTeam() && !this.view.isDeleted();
  });
  /** The member's shirt number and position. While a team is being selected, it also includes their age. */
  protected readonly playingFacts = computed(() => {
    const { address, dob } = this.view.contact() ?? {};
    const { shirtNo = '', position = '' } = address?.position ?? {};
    const showsAge = this.showsOnlySelection() && this.view.age() !== 'Unknown';
    const facts = [
      { name: 'shirtNo', value: shirtNo },
      { name: 'position', value: position },
      { name: 'age', value: showsAge ? this.view.age() : '', note: dob },
    ];
    return facts.filter(({ value }) => value);
  });
  /** The lists of the member's children and guardians, without empty ones. */
  protected readonly relativeLists = computed(() => {
    if (this.view.isSelectingTeam() || this.view.isDeleted()) return [];

    const lists = [
      { kind: 'dependants', heading: 'contactDetail.dependantHeading' },
      { kind: 'guardians', heading: 'contactDetail.guardianHeading' },
    ] as const;
    return lists.filter(({ kind }) => this.view[kind]().length);
  });
  /** Whether the reader is an adult whose guardians from before their 18th birthday still have access. */
  protected readonly isAdultWithGuardians = computed(() => {
    const { view } = this;
    const guardianIds = guardianIdsOf(view.contact() ?? {}, view.currentClub().addressBookId);
    return view.myAccount() && !view.isMinor() && guardianIds.length > 0;
  });
  /** The notifications and emails that the member wants to get from the club. */
  protected readonly preferences = computed(() => {
    const { address, notificationSettings } = this.view.contact() ?? {};
    const isSet = (timestamp = -1) => timestamp > 0;
    return [
      { key: 'app', offLabel: 'reduced', isOff: isSet(notificationSettings?.brivelSettings?.silent) },
      { key: 'mail', offLabel: 'stopped', isOff: isSet(address?.stopBrivelMailTimestamp) },
      { key: 'summary', offLabel: 'stopped', isOff: isSet(address?.stopBrivelSummaryEmailTimestamp) },
      { key: 'prompts', offLabel: 'stopped', isOff: isSet(address?.stopEventPrompts) },
    ];
  });
  protected readonly canMoveToWaitingRoom = computed(() => {
    const contact = this.view.contact();
    if (!contact || isWaiting(contact) || this.view.myAccount()) return false;

    const { registrationSettings } = this.view.currentClub();
    return !!registrationSettings?.waitingRoom;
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
    effect(() => this.passInputsToView());
    effect(() => {
      const userAccountId = this.view.contactId();
      if (userAccountId) {
        untracked(() => void this.loadMember(userAccountId));
      }
    });
  }

  /** Tells the view, which all parts of the page use, whom to show and where the page was opened. */
  private passInputsToView(): void {
    this.view.adminView.set(!this.isPage && !!this.adminView());
    this.view.fallbackContact.set(this.contact());
    const sourceFromUrl = this.initialUrl.includes('teamPayments') ? 'teamPayments' : '';
    this.view.adminSource.set(this.openedFrom() ?? sourceFromUrl);
    const idFromUrl = Number(this.userAccountId()) || 0;
    const requestedId = this.contact()?.userAccountId ?? this.contactId() ?? idFromUrl;
    this.view.contactId.set(this.addressBook.currentIdOf(requestedId));
  }

  /** Whether the page has tabs for payments and for the member's answers, and not only for statistics. */
  private hasAllSections(): boolean {
    const { view } = this;
    const isAboutPayments = view.adminSource() === 'teamPayments';
    const hasAnswers = !!view.answers()?.length;
    const canSeeAnswers = view.isManager() || view.isOwner();
    return view.inAdminCentre() || isAboutPayments || (hasAnswers && canSeeAnswers);
  }

  protected async loadMember(userAccountId = this.view.contactId()): Promise<void> {
    this.loaded.set(undefined);
    const member = await this.findMember(userAccountId);
    const isStillOpen = this.view.contactId() === userAccountId;
    if (!isStillOpen) return;

    // The address book will only have the new data a moment later.
    if (member) {
      this.view.fallbackContact.set(member);
    }
    this.loaded.set(member !== false);
    void this.addressBook.updateUserActivity([userAccountId]);
  }

  /** Finds a member on the device or on the server. Returns false if the request fails. */
  private async findMember(userAccountId: number): Promise<Contact | undefined | false> {
    const storedContact = this.addressBook.getLoadedContact(userAccountId);
    if (storedContact) return storedContact;

    try {
      return await this.addressBook.requestContact(userAccountId);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  protected segmentChanged(tab: unknown): void {
    if (tab === 'timeline' || tab === 'allocate') {
      this.selectedSegment.set(tab);
    } else {
      this.selectedSegment.set('profile');
      this.selectedSection.set(tab as Section);
    }
  }

  /** Whether the reader can't see this tab any more, for example because they have lost their role as a coach. */
  private isTabUnavailable(tab: Section | PageSegment): boolean {
    if (this.areTabsLoading() || this.view.isSelectingTeam()) return false;

    // The medical section can be opened with its badge, even if it has no tab.
    const canOpenWithBadge = tab === 'isMedical' && this.view.hasEmergency();
    return !canOpenWithBadge && !this.tabs().includes(tab);
  }

  /** Starts a chat, an email or a call. After an email, the member's history is shown. */
  protected async startNew(contact: Contact, method: ContactMethod): Promise<void> {
    if (method === 'chat') return this.contacting.openChat(contact, !this.isPage);
    if (method === 'tel') return this.contacting.call(contact);

    const sending =
      method === 'email'
        ? this.contacting.offerEmailOptions(contact)
        : this.contacting.doEmailTracked(contact);
    const wasSent = await sending;
    if (!wasSent) return;

    const visibleTimeline = this.timeline();
    if (visibleTimeline) {
      visibleTimeline.reLoadTimeline();
    } else {
      this.selectedSegment.set('timeline');
    }
  }

  protected call(contact: Contact, number: string): Promise<void> {
    return this.contacting.call(contact, number);
  }

  protected resendInvite(contact: Contact): Promise<void> {
    return this.contacting.resendInvite(contact);
  }

  protected async getImage(contact: Contact, file: HTMLInputElement): Promise<void> {
    const hasNewPicture = await this.portraits.getImage(file, contact);
    if (hasNewPicture) {
      this.reloadPicture();
    }
  }

  /** Carries out what an administrator has chosen in the menu. */
  protected async adminOptions(contact: Contact, option: AdminOption): Promise<void> {
    this.optionsClickEvent.set(undefined);
    const actions: Record<AdminOption, () => unknown> = {
      editContact: () => this.editContact(contact),
      makeAdmin: () => this.administration.makeAdmin(contact),
      revokeAdmin: () => this.administration.revokeAdmin(contact),
      assume: () => this.administration.openAppAsMember(contact),
      active: () => this.profiles.makeActive(contact),
      emailPrefs: () => this.showEmailPrefs(contact),
      regForm: () => this.paneMessages.rightBarMessages.next({ action: 'emailRegForm', contact }),
    };
    await actions[option]();
  }

  protected async editContact({ userAccountId }: Contact): Promise<void> {
    if (this.view.adminView() && this.stack) {
      await this.stack.push(await editContact(), { contactId: userAccountId });
      return;
    }
    await this.modals.open(editContact, { contactId: userAccountId }, sidePanel);
    this.reloadPicture();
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
    const hasChanged = await this.modals.open(
      emailPreferences,
      { targetContact: contact, isAdmin: true },
      { backdropDismiss: false },
    );
    if (hasChanged) {
      await this.addressBook.reloadContact(contact.userAccountId);
    }
  }

  /**
   * Whether the reader can link any members as a family. Administrators can do this beside the table of all members.
   */
  protected canLinkFamilies(): boolean {
    const { view } = this;
    return view.adminSource() === 'membersCenter' && view.isVoucherAdministrator() && !view.isDeleted();
  }

  /** Adds a relative. Administrators link members to a family, and everybody else fills in a form. */
  protected async addFamily(contact: Contact): Promise<void> {
    if (this.canLinkFamilies()) {
      this.paneMessages.rightBarMessages.next({ action: 'reviewFamily', contact });
      return;
    }

    const isReaderWaiting = isWaiting(this.view.currentUser());
    if (isReaderWaiting) {
      await this.alerts.showMessage('contactDetail.family.unable', 'contactDetail.family.waiting');
      await this.close();
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }

    const formSlot = this.slots.find(({ addRelative }) => addRelative);
    await formSlot?.addRelative?.(this.injector, contact);
  }

  /** Makes a relative of a child its guardian. */
  protected async confirmGuardian(relative: Contact, child: Contact): Promise<void> {
    const names = { guardian: fullName(relative), child: child.firstName };
    const isSure = await this.alerts.confirm(
      this.language.text('contactDetail.confirmGuardian.title', names),
      this.language.text('contactDetail.confirmGuardian.text', names),
      'Yes',
      'No',
    );
    if (!isSure) return;

    const relation = child.guardians[child.addressBookId]?.[relative.userAccountId];
    await this.familyLinks.saveLink({
      guardianUserId: relative.userAccountId,
      dependantUserId: child.userAccountId,
      guardian: true,
      relationshipType: relation?.relationshipType || 'Guardian',
    });
  }

  protected async openRelative(contactId: number): Promise<void> {
    if (this.stack) {
      await this.stack.push(ContactDetailPage, { contactId });
    } else if (this.inModal || this.view.adminSource() === 'allocate') {
      await this.modals.open(contactDetail, { contactId });
      // The relative's page may have changed this member, too.
      void this.addressBook.reloadContact(this.view.contactId());
    } else {
      const [, listUrl = '/app/contacts'] =
        /^(.*\/contacts(?:\/[^/]+)?)\/open(?:-md)?\//.exec(this.router.url) ?? [];
      const memberRoute = this.isMobile ? 'open' : 'open-md';
      await this.navigation.navigateForward(`${listUrl}/${memberRoute}/${contactId}`);
    }
  }

  protected openFamilyLinks(contact: Contact): Promise<void> {
    return this.administration.openFamilyLinks(contact, this.view.contactLabels() ?? []);
  }

  protected async deleteMember(contact: Contact): Promise<void> {
    const labels = this.view.contactLabels() ?? [];
    const isDeleted = await this.administration.deleteMember(contact, labels);
    if (!isDeleted) return;

    await this.toasts.presentToast('contactDetail.deleteMem.done');
    await this.onCancel();
  }

  protected copyLoginDetails(contact: Contact): Promise<void> {
    return this.administration.copyLoginDetails(contact);
  }

  /** Opens the calendar with all events to which the member is invited. */
  protected async openCalendar({ userAccountId }: Contact): Promise<void> {
    await this.close();
    const calendarUrl = this.view.myAccount() ? '/app/events' : `/app/events/${userAccountId}`;
    await this.navigation.navigateForward(calendarUrl);
  }

  /** Moves the member back to the waiting room, after asking for confirmation. */
  protected async makeWaiting(contact: Contact): Promise<void> {
    const message = this.language.text('contactDetail.makeWaitingText', { name: contact.firstName });
    const isSure = await this.alerts.confirm(
      'contactDetail.makeWaiting',
      message,
      'contactDetail.makeWaitingNow',
    );
    if (isSure) {
      await this.profiles.makeWaiting(contact);
    }
  }

  /** Closes the page. If the reader has changed the team selection without confirming it, they are asked first. */
  protected async onCancel(): Promise<void> {
    const source = this.view.adminSource();
    const hasUnconfirmedChanges = source === 'selectionManager' && this.paneMessages.hasUnconfirmedChanges();
    if (hasUnconfirmedChanges) {
      const canDiscard = await this.alerts.confirmDiscard();
      if (!canDiscard) return;
    }

    const isBesideTable = ['selectionManager', 'membersCenter', 'paymentsCenter'].includes(source);
    if (this.view.adminView() && isBesideTable) {
      this.paneMessages.rightBarMessages.next({ action: 'clearSelection' });
    }
    if (await this.stack?.canGoBack()) {
      await this.stack?.pop();
    } else if (this.inModal) {
      await this.close();
    } else {
      await this.returnToList();
    }
  }

  /** Returns to the previous page, or to the list from which the member was opened. */
  private async returnToList(): Promise<void> {
    const memberUrl = this.router.url;
    const listUrl = memberUrl.replace(/\/open(-md)?\/.*$/, '');
    if (this.isMobile) {
      await this.navigation.pop().catch(() => undefined);
    }
    const isStillOpen = this.router.url === memberUrl;
    if (isStillOpen) {
      await this.navigation.navigateRoot(listUrl);
    }
  }

  private reloadPicture(): void {
    this.newImage.set(true);
    setTimeout(() => this.newImage.set(false), PICTURE_RELOAD_MS);
  }
}
