import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  type OnInit,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { broadcastPane } from '@app/chats/chats.screens';
import { contactDetail, memberProfile } from '@app/member/member.screens';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup, markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { CountPipe } from '@app/platform/pipes/count.pipe';
import { CentreCellDirective, CentreTableComponent } from '@app/shared/components/centre-table.component';
import { TagSearchComponent } from '@app/shared/components/tag-search.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { RightBarMessage } from '@app/shared/data/pane-messages';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { personMarks, personMarksOf } from '@app/shared/data/person-marks';
import { ProgressService } from '@app/shared/data/progress.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { PhonePipe } from '@app/shared/pipes/phone.pipe';
import { Task } from '@app/shared/task';
import {
  ageOf,
  birthdayOrEmpty,
  dependantIdsOf,
  fullName,
  guardianIdsOf,
  isAdult,
  isDeletedMember,
  isLive,
  isWaiting,
  parseGender,
} from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { hasStoppedEmails, type MemberSort, sortsByColumn } from '../data/member-order';
import { DECLINED_TAG, hasTag, isKeyword, suggestKeywords, WAITING_TAG } from '../data/member-search';
import { memberTools } from '../data/member-tools';
import { MembersTableService } from '../data/members-table.service';
import { profileValue } from '../data/report-values';
import { ShirtEditorService } from '../data/shirt-editor.service';
import { WaitingDecisionService } from '../data/waiting-decision.service';
import { membersCenterSide } from '../members-center.screens';
import { AppVersionsPipe } from '../pipes/app-versions.pipe';
import { MatchingTokenClassesPipe } from '../pipes/matching-token-classes.pipe';
import { SimplePopComponent } from './simple-pop.component';

/** The first columns of the table, which identify the member. The other columns follow in the order of the settings. */
const identityColumns = ['membershipId', 'profile', 'firstName', 'lastName'];

/** The table of all members of the club. */
@Component({
  selector: 'app-members-center-main',
  imports: [
    ionic,
    AppVersionsPipe,
    CentreCellDirective,
    CentreTableComponent,
    CountPipe,
    MatchingTokenClassesPipe,
    NgTemplateOutlet,
    PhonePipe,
    TagSearchComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  providers: [ShirtEditorService],
  templateUrl: './members-table.component.html',
  styleUrls: ['../../shared/components/centre-table.css', './members-table.component.css'],
})
export class MembersTableComponent implements OnInit {
  protected readonly centre = inject(PaymentCenterService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly dates = inject(DateTimeService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly decisions = inject(WaitingDecisionService);
  private readonly popovers = inject(PopoverController);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);
  private readonly navigation = inject(NavController);
  protected readonly table = inject(MembersTableService);

  protected readonly editor = inject(ShirtEditorService);
  private readonly alerts = inject(AlertsService);
  private readonly searchHelpAttributes = toSignal(
    inject(UserAttributesService).hasAttribute('adminSearchHelp'),
  );

  /** Whether the table begins with the people who wait to be accepted. */
  readonly startsInWaitingRoom = input(false);
  /**
   * True while this page is visible. Other pages have a table and a pane, too, and their messages must be ignored here.
   */
  readonly isPageVisible = input(true);

  protected readonly sortKeys = sortsByColumn;
  protected readonly isKeyword = isKeyword;
  protected readonly isMailStopped = hasStoppedEmails;
  /** Short headings for columns that are only as wide as an icon. */
  protected readonly shortHeadings = {
    apps: 'App',
    brivelmail: 'membersCenter.short.brivelmail',
    ehCovid: 'EH',
    pcMatch: 'PC',
    ngbReg: 'membersCenter.short.ngbReg',
    shirtNo: 'membersCenter.short.shirtNo',
    reFormComplete: 'membersCenter.short.reFormComplete',
    admin: 'Admin',
    seasonOptIn: 'membersCenter.short.seasonOptIn',
    appVersion: 'membersCenter.short.appVersion',
    active: 'membersCenter.short.active',
    joined: 'membersCenter.short.joined',
    dob: 'membersCenter.short.dob',
    postcode: 'membersCenter.short.postcode',
    membershipId: 'membersCenter.short.membershipId',
  };
  protected readonly headingKeyPrefix = 'manageClub.membersCenter.columnHeading.';
  protected readonly idOf = ({ userAccountId }: Contact) => userAccountId;
  protected readonly nameOf = fullName;

  protected readonly visibleColumns = computed(() => {
    const [columns, edited] = [this.table.columns(), this.editor.editedField()];
    const others = Object.keys(columns).filter((key) => !identityColumns.includes(key));
    const keys = [...identityColumns, ...others].filter(
      (key) => (columns[key]?.visible || key === edited) && key !== 'teamsDouble',
    );
    return [{ key: 'action', width: 40 }, ...keys.map((key) => ({ key, width: columns[key]?.width ?? 96 }))];
  });
  /** The number of columns that stay visible when somebody scrolls to the side: the checkboxes and the names. */
  protected readonly pinnedColumnCount = computed(
    () => 1 + this.visibleColumns().filter(({ key }) => identityColumns.includes(key)).length,
  );
  /** The name of the team that an applicant has asked for. Empty if they are already on it. */
  protected requestedTeamName({ address, addressLabels }: Contact): string {
    const id = Number(address.waitingData?.groupToJoin) || 0;
    const isThere = addressLabels.some((place) => place.contactLabelId === id && isLive(place));
    return (!isThere && this.table.contactLabelsById().get(id)?.name) || '';
  }

  protected readonly isWaitingRoom = computed(() => hasTag(this.table.searchList(), WAITING_TAG));
  protected readonly showsDeclined = computed(() => hasTag(this.table.searchList(), DECLINED_TAG));
  /** Whether keywords for the search are suggested before the person types anything. */
  protected readonly showsSearchHelp = computed(() => {
    const { dravoVoucherId } = this.table.currentClub();
    return !(this.searchHelpAttributes() || []).some(
      (mark) => mark.dravoVoucherId === dravoVoucherId && mark.value !== 'true',
    );
  });
  protected readonly suggestions = computed(() =>
    !this.showsSearchHelp() && !this.table.searchText().trim()
      ? []
      : suggestKeywords(
          this.table.searchText(),
          this.table.columns(),
          this.table.contactLabels().map(({ name }) => name),
          { inWaitingRoom: this.isWaitingRoom() },
        ),
  );
  protected readonly count = computed(() =>
    this.table.signedFormsProblem() ? undefined : this.table.viewMembers()?.length,
  );

  /** The text for an empty table. It depends on whether there are no members, or only none that match the search. */
  protected readonly emptyTableKey = computed(() => {
    if (this.isWaitingRoom() && !this.table.hasSearchableMembers()) return 'waitingRoom.empty';
    const isAnybody = this.isWaitingRoom() || this.table.membersInSections()?.length;
    return isAnybody ? 'paymentCentre.nobody' : 'membersCenter.empty';
  });

  private readonly tableView = viewChild<CentreTableComponent<Contact>>(CentreTableComponent);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The club for which this page was opened. */
  private openedClub = '';

  constructor() {
    guardUnsavedChanges(() => this.editor.changeCount() > 0);
    effect(() => {
      const { club } = this.table.currentClub();
      if (club) {
        untracked(() => void this.openClub(club));
      }
    });
    effect(() => {
      const mode = this.editor.editedField();
      if (mode) {
        untracked(() => setTimeout(() => this.tableView()?.scrollToColumn(mode)));
      }
    });
    effect(() => {
      if (!this.table.isShirtEditRequested()) return;
      this.table.isShirtEditRequested.set(false);
      untracked(() => void this.editor.chooseFieldToEdit());
    });
    // After a change of section, the open member may no longer be in the table, so their page is closed.
    const listed = computed(() => {
      const sections = this.table.currentSections().map(({ contactLabelId }) => contactLabelId);
      return [this.isWaitingRoom(), ...sections].join();
    });
    effect(() => {
      listed();
      untracked(() => void this.closeMemberPage());
    });
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe((message) => {
      if (this.isPageVisible()) {
        void this.handlePaneMessage(message);
      }
    });
    this.centre.newUsers.pipe(takeUntilDestroyed()).subscribe((member) => {
      if (member) {
        this.table.keepInTable([member.userAccountId]);
      }
    });
  }

  ngOnInit(): void {
    if (this.startsInWaitingRoom()) {
      this.table.startInWaitingRoom();
    }
  }

  private async openClub(club: string): Promise<void> {
    if (this.openedClub === club) return;
    if (this.openedClub) {
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }
    this.openedClub = club;
    await Promise.all([this.table.pane.setRootPage(membersCenterSide, {}), this.table.prepareForClub()]);
  }

  protected sortBy(sort: string): void {
    this.table.sortBy(sort as MemberSort);
  }

  protected async manageColumns(): Promise<void> {
    await this.centre.manageColumns(
      { columns: this.table.columns, setColumns: (columns) => this.table.setColumns(columns) },
      'columnHeading',
      'membersCenter',
    );
  }

  protected async openMember(member: Contact): Promise<void> {
    const { table } = this;
    if (table.isToolPageOpen() || this.editor.editedField() || !(await table.pane.canLeave())) return;
    if (table.openMemberId() === member.userAccountId) return table.openMemberId.set(0);

    table.openMemberId.set(0);
    if (table.selectedIds().has(member.userAccountId)) return;

    table.openMemberId.set(member.userAccountId);
    if (this.isWaitingRoom() && member.address.waitingData) return this.openApplicant(member);
    await table.pane.openPage(contactDetail, {
      contactId: member.userAccountId,
      contact: member,
      adminView: true,
      adminSource: 'membersCenter',
      showRegForm:
        !!table.columns()['reFormComplete']?.visible ||
        (table.currentClub().editedRegistrationOptions ?? 0) > 0,
    });
  }

  private openApplicant(contact: Contact): Promise<void> {
    const updateContact = (changed: Contact) => {
      if (changed.address.acceptedById > 0) {
        this.table.keepInTable([changed.userAccountId]);
      }
    };
    return this.table.pane.openPage(memberProfile, { contact, isMC: true, updateContact });
  }

  private async closeMemberPage(): Promise<void> {
    const { pane, openMemberId } = this.table;
    if (!pane.isShowing(contactDetail) && !pane.isShowing(memberProfile)) return;
    if (!(await pane.canLeave())) return;
    openMemberId.set(0);
    await pane.returnToFirstPage();
  }

  /** Returns false if the person still wants to save the numbers that they have typed. */
  async confirmLeaving(): Promise<boolean> {
    await this.editor.cancelEditing();
    return !this.editor.editedField();
  }

  /** Moves to the next row with Enter, as in a spreadsheet. */
  protected focusNextField(event: Event): void {
    event.preventDefault();
    const fields = [...this.host.querySelectorAll<HTMLInputElement>('input.shirt')];
    const next = fields[fields.indexOf(event.target as HTMLInputElement) + 1];
    next?.focus();
    next?.select();
  }

  /** Shows the whole text of a note in a popover, because the cell is too small for it. */
  protected async showNotes(notes: string, event: Event): Promise<void> {
    event.stopPropagation();
    const popover = await this.popovers.create({
      component: SimplePopComponent,
      componentProps: { content: escapeMarkup(notes) },
      event,
    });
    await popover.present();
  }

  /** The selected members who are waiting to be accepted. */
  protected readonly selectedApplicants = computed(() => this.table.selectedUsers().filter(isWaiting));
  protected readonly acceptApplicants = new Task(async () => {
    const applicants = this.selectedApplicants();
    const count = applicants.length;
    const question = this.language.text('waitingRoom.acceptText', { count });
    if (!(await this.alerts.confirm('waitingRoom.acceptAll', question, 'waitingRoom.accept'))) return;

    const decided = new Set<number>();
    await this.progress.runWithProgress(
      'waitingRoom.accepting',
      applicants,
      async (applicant) => {
        // Guardians are accepted together with their child, so this person may already be accepted.
        if (decided.has(applicant.userAccountId)) return;
        for (const { userAccountId } of (await this.decisions.decide(applicant, 'accept')) || []) {
          decided.add(userAccountId);
        }
      },
      { canStop: true },
    );
    this.table.keepInTable([...decided]);
    this.table.selectOnly(applicants.filter(({ userAccountId }) => !decided.has(userAccountId)));
    const left = this.selectedApplicants().length;
    void this.toasts.presentToast(this.language.text('waitingRoom.accepted', { count: count - left, left }));
  });

  protected massDelete(): Promise<void> {
    return this.table.openToolPage(broadcastPane, {
      sendType: 'broadcast',
      showChoice: false,
      isModal: false,
      isMassDelete: true,
      adminSource: 'membersCenter',
    });
  }

  protected sendNotifications(): void {
    this.paneMessages.rightBarMessages.next({ action: 'sendNotifications' });
  }

  protected showDeclined(): void {
    this.table.setSearchTags([...this.table.searchList(), DECLINED_TAG]);
  }

  protected async explainSearch(): Promise<void> {
    const text = (key: string) => this.language.text(`manageClub.membersCenter.${key}`);
    const columns = this.table.columns();
    const parts = [
      'usefulSearchesExplain',
      ...(columns['ehCovid']?.optional
        ? ['usefulSearchesExplainEH']
        : columns['ngbReg']?.optional
          ? ['usefulSearchesExplainNGB']
          : []),
      'explainWaiting',
      ...(columns['reFormComplete']?.visible ? ['explainRegFormComplete'] : []),
    ];
    const message = parts
      .map((part) => markup`<p>${text(part)}</p>`)
      .reduce((all, part) => markup`${all}${part}`);
    const ways = { show: this.showsSearchHelp() ? undefined : 'paymentCentre.search.showHelp', cancel: 'Ok' };
    const shows = await this.alerts.ask('manageClub.membersCenter.usefulSearches', message, ways);
    if (!shows) return;

    this.table.setSearchTags([]);
    this.table.searchText.set('');
    await this.centre.updateSavedSearchHelp(true);
  }

  protected hideSearchHelp(): Promise<void> {
    return this.centre.updateSavedSearchHelp(false);
  }

  protected selectMember({ userAccountId }: Contact, isTicked: boolean): void {
    const others = [...this.table.selectedIds()].filter((id) => id !== userAccountId);
    this.selectMembers(isTicked ? [...others, userAccountId] : others);
  }

  /** Selects members. If none is selected any more, this also closes the pane beside the table. */
  protected selectMembers(ids: readonly number[]): void {
    this.table.selectOnly(ids.map((userAccountId) => ({ userAccountId })));
    if (this.table.selectedUsers().length || this.table.isToolPageOpen()) return;
    this.table.openMemberId.set(0);
    void this.table.pane.returnToFirstPage();
  }

  protected retry(): Promise<void> {
    return this.table.reloadMembers();
  }

  private async handlePaneMessage(message: RightBarMessage): Promise<void> {
    const { table } = this;
    const tool = memberTools.find(({ action }) => action === message.action);
    if (tool && !tool.worksWithoutMembers && !table.viewMembers()) {
      return void this.toasts.presentToast('membersCenter.chase.notReady');
    }

    if (tool) {
      await tool.run?.(table, this.injector, 'contact' in message ? message.contact : undefined);
    }
    if (message.action === 'clearSelection') {
      table.openMemberId.set(0);
    }
    if (message.action === 'reviewFamily') {
      await this.reopenMember(message.contact.userAccountId);
    }
  }

  /** Opens the member's page again after a tool was used there, because the tool may have changed it. */
  private async reopenMember(userAccountId: number): Promise<void> {
    const member = this.table.membersById().get(userAccountId);
    this.table.openMemberId.set(0);
    if (member) {
      await this.openMember(member);
    }
  }

  /** The text of a cell in columns without their own template. */
  protected cellText(member: Contact, column: string): string | number {
    const say = (key: string, values?: Record<string, unknown>) => this.language.text(key, values);
    const fields = this.table.tableMemberOf()(member);
    const day = (time: number, format: string) => (time > 0 ? this.dates.toFormat(time, format) : '');
    switch (column) {
      case 'dob': {
        const age = ageOf(member.dob);
        return age === 'Unknown' ? birthdayOrEmpty(member.dob) : `${member.dob} (${age})`;
      }
      case 'gender': {
        const gender = parseGender(member.gender);
        return gender && say(`contactDetail.genders.${gender}`);
      }
      case 'created':
        return day(member.address.createdTimestamp, 'd MMM yyyy');
      case 'joined':
        return say('paymentCentre.days', { count: fields.daysSinceJoined ?? 0 });
      case 'active':
        return this.activityText(fields.daysSinceActive);
      case 'family':
        return this.familyText(member);
      default:
        return profileValue(column, fields, {
          labels: this.table.contactLabelsById(),
          seasonId: this.table.optInSeasonId(),
          day,
          signed: this.table.signedMemberIds(),
          say,
          yesOrNo: (is) => say(is ? 'Yes' : 'No'),
        });
    }
  }

  private activityText(days: number): string {
    if (days >= NEVER_ACTIVE_DAYS) return this.language.text('paymentCentre.never');
    if (days <= 0) return this.language.text('membersCenter.now');
    return days < 1
      ? this.language.text('membersCenter.lastDay')
      : this.language.text('paymentCentre.days', { count: days });
  }

  /** The names of the member's guardians and dependants. */
  private familyText(member: Contact): string {
    const { guardiansList, dependantsList } = this.table.tableMemberOf()(member);
    const namesOf = (relatives: Contact[], ids: number[]) =>
      relatives
        .filter(({ userAccountId }) => ids.includes(userAccountId))
        .map(this.nameOf)
        .join(', ');
    const guardians = namesOf(guardiansList, guardianIdsOf(member, member.addressBookId));
    const dependants = namesOf(
      dependantsList.map(({ contact }) => contact),
      dependantIdsOf(member, member.addressBookId),
    );
    const say = (key: string, names: string) =>
      names && this.language.text(`membersCenter.family.${key}`, { names });
    const both = [say('guardians', guardians), say('dependants', dependants)];
    if (!isAdult(ageOf(member.dob)) && !guardians) return this.language.text('membersCenter.family.none');
    return both.filter(Boolean).join(' · ');
  }

  protected readonly markIcons = personMarks;
  protected readonly marksOf = personMarksOf;

  protected optInAnswer({ address }: Contact): 'in' | 'out' | undefined {
    const season = this.table.optInSeasonId();
    if (!season) return undefined;
    if (address.requireOptInSeasonId === season) return 'in';
    return address.optedOutSeasonId === season ? 'out' : undefined;
  }

  protected readonly isDeleted = isDeletedMember;

  protected openPane(): void {
    this.table.pane.isOpen.set(true);
  }
}

/** After this number of days without activity, the table shows "never". */
const NEVER_ACTIVE_DAYS = 10_000;
