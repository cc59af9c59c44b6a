/*
 * Draws the table of a club's members and turns clicks, searches and pane messages into calls on
 * shared services. The member list, search tags, selection, open member and side pane live in
 * MembersTableService, so most fields here are signals derived from it, and this class keeps just
 * the opened club and a shirt editor of its own. The first club that becomes known prepares the
 * table, and a later change of club leaves the page. A click on a row goes through checks on
 * tools, shirt editing and the pane before the applicant's page or the normal member page opens.
 * Buttons in the pane answer through one message stream, which is only followed while this page is
 * visible.
 */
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
import { WaitingDecisionService } from '@app/member/data/waiting-decision.service';
import { contactDetail, memberProfile } from '@app/member/member.screens';
import {
  DECLINED_TAG,
  hasTag,
  isKeyword,
  suggestKeywords,
  WAITING_TAG,
} from '@app/payments/invoices/data/member-search';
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
  hasStoppedEmails,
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
import { type MemberSort, sortsByColumn } from '../data/member-order';
import { memberTools } from '../data/member-tools';
import { MembersTableService } from '../data/members-table.service';
import { profileValue } from '../data/report-values';
import { ShirtEditorService } from '../data/shirt-editor.service';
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
  /**
   * Handed to the tools that handlePaneMessage starts, so that they can look up services outside
   * an injection context.
   */
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly decisions = inject(WaitingDecisionService);
  private readonly popovers = inject(PopoverController);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);
  private readonly navigation = inject(NavController);
  protected readonly table = inject(MembersTableService);

  /**
   * The decorator provides this service, so the editor and its state are created with this
   * component and end with it.
   */
  protected readonly editor = inject(ShirtEditorService);
  private readonly alerts = inject(AlertsService);
  /**
   * Undefined until the attributes arrive. showsSearchHelp treats that like an empty list.
   */
  private readonly searchHelpAttributes = toSignal(
    inject(UserAttributesService).hasAttribute('adminSearchHelp'),
  );

  /** Whether the table begins with the people who wait to be accepted. */
  readonly startsInWaitingRoom = input(false);
  /**
   * True while this page is visible. Other pages have a table and a pane, too, and their messages must be ignored here.
   */
  readonly isPageVisible = input(true);

  /**
   * The template can only reach members of the class, so imported constants and functions are
   * repeated as fields here and further down.
   */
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

  /**
   * The identifying columns come first whatever their place in the settings. If the settings show
   * lastName, dob and firstName in that order, the table gets action, firstName, lastName, dob.
   */
  protected readonly visibleColumns = computed(() => {
    const columns = this.table.columns();
    const editedField = this.editor.editedField();
    const otherKeys = Object.keys(columns).filter((key) => !identityColumns.includes(key));
    const visibleKeys = [...identityColumns, ...otherKeys].filter((key) => {
      // The column that is being edited is drawn even if the settings hide it. Otherwise there
      // would be nothing to type in or to scroll to.
      const isVisible = !!columns[key]?.visible || key === editedField;
      // "teamsDouble" is only a setting for the column "teams".
      return isVisible && key !== 'teamsDouble';
    });
    // This column has no entry in the settings, so it is added after the filter and can't be
    // hidden there.
    const checkboxColumn = { key: 'action', width: 40 };
    // Columns without a saved width get 96.
    return [checkboxColumn, ...visibleKeys.map((key) => ({ key, width: columns[key]?.width ?? 96 }))];
  });
  /** The number of columns that stay visible when somebody scrolls to the side: the checkboxes and the names. */
  protected readonly pinnedColumnCount = computed(() => {
    // Counting is enough because visibleColumns puts these columns directly after the checkboxes.
    // With only firstName and lastName visible, the result is 1 + 2 = 3.
    const nameColumns = this.visibleColumns().filter(({ key }) => identityColumns.includes(key));
    return 1 + nameColumns.length;
  });
  /** The name of the team that an applicant has asked for. Empty if they are already on it. */
  protected requestedTeamName({ address, addressLabels }: Contact): string {
    // A missing or non-numeric value becomes NaN and then 0, so the lookups below can always work
    // with a number.
    const requestedTeamId = Number(address.waitingData?.groupToJoin) || 0;
    // A role on the team that is no longer live doesn't count, so the requested name is still
    // shown then.
    const isOnTeam = addressLabels.some((role) => role.contactLabelId === requestedTeamId && isLive(role));
    if (isOnTeam) return '';
    return this.table.contactLabelsById().get(requestedTeamId)?.name ?? '';
  }

  /**
   * The waiting room is no separate mode. It is a tag in the search, so adding or removing that
   * tag switches everything that depends on this signal.
   */
  protected readonly isWaitingRoom = computed(() => hasTag(this.table.searchList(), WAITING_TAG));
  protected readonly showsDeclined = computed(() => hasTag(this.table.searchList(), DECLINED_TAG));
  /** Whether keywords for the search are suggested before the person types anything. */
  protected readonly showsSearchHelp = computed(() => {
    const { dravoVoucherId } = this.table.currentClub();
    const attributes = this.searchHelpAttributes() || [];
    // Help is shown by default. Only an attribute of the current club with a value other than
    // "true" hides it, so a choice made for another club has no effect here.
    const isHidden = attributes.some(
      (attribute) => attribute.dravoVoucherId === dravoVoucherId && attribute.value !== 'true',
    );
    return !isHidden;
  });
  protected readonly suggestions = computed(() => {
    const searchText = this.table.searchText();
    // With the help switched off, suggestions still appear once something other than spaces is
    // typed.
    const hasSuggestions = this.showsSearchHelp() || searchText.trim() !== '';
    if (!hasSuggestions) return [];

    const groupNames = this.table.contactLabels().map(({ name }) => name);
    return suggestKeywords(searchText, this.table.columns(), groupNames, {
      inWaitingRoom: this.isWaitingRoom(),
    });
  });
  /** The number of members in the table. Undefined while this isn't known. */
  protected readonly count = computed(() =>
    this.table.signedFormsProblem() ? undefined : this.table.viewMembers()?.length,
  );

  /** The text for an empty table. It depends on whether there are no members, or only none that match the search. */
  protected readonly emptyTableKey = computed(() => {
    if (this.isWaitingRoom()) {
      // If there are applicants but the rest of the search excludes them, the text must not claim
      // that the waiting room is empty.
      return this.table.hasSearchableMembers() ? 'paymentCentre.nobody' : 'waitingRoom.empty';
    }
    const hasMembers = !!this.table.membersInSections()?.length;
    return hasMembers ? 'paymentCentre.nobody' : 'membersCenter.empty';
  });

  /**
   * Undefined until the table has been drawn, so callers use it with "?.".
   */
  private readonly tableView = viewChild<CentreTableComponent<Contact>>(CentreTableComponent);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** The club for which this page was opened. */
  private openedClub = '';

  /**
   * Effects and takeUntilDestroyed without an argument need an injection context, so they are all
   * set up from here. The subscriptions end with the component.
   */
  constructor() {
    guardUnsavedChanges(() => this.editor.changeCount() > 0);
    effect(() => {
      const { club } = this.table.currentClub();
      // The club can still be empty at first. The effect runs again when it is known.
      if (club) {
        // Without untracked, signals that openClub reads before its first await would become
        // dependencies of this effect and start it again.
        untracked(() => void this.openClub(club));
      }
    });
    effect(() => {
      const editedField = this.editor.editedField();
      if (editedField) {
        // The column is only drawn after this effect.
        untracked(() => setTimeout(() => this.tableView()?.scrollToColumn(editedField)));
      }
    });
    effect(() => {
      if (this.table.isShirtEditRequested()) {
        // The signal is a one-time request. Resetting it lets the next request trigger the effect
        // again, and the extra run that the reset causes does nothing.
        this.table.isShirtEditRequested.set(false);
        untracked(() => void this.editor.chooseFieldToEdit());
      }
    });
    this.closeMemberPageWhenListChanges();
    this.paneMessages.rightBarMessages.pipe(takeUntilDestroyed()).subscribe((message) => {
      // Messages that arrive while the page is hidden are dropped here and not handled later.
      if (this.isPageVisible()) {
        void this.handlePaneMessage(message);
      }
    });
    this.centre.newUsers.pipe(takeUntilDestroyed()).subscribe((newMember) => {
      // The stream can also deliver an empty value, which is skipped.
      if (newMember) {
        this.table.keepInTable([newMember.userAccountId]);
      }
    });
  }

  /** After a change of section, the open member may no longer be in the table. */
  private closeMemberPageWhenListChanges(): void {
    // Joined to a string because signals compare values by identity: a new array with the same
    // sections would close the page for no reason. Outside the waiting room, sections 4 and 7 give
    // "false,4,7".
    const listKey = computed(() => {
      const sectionIds = this.table.currentSections().map(({ contactLabelId }) => contactLabelId);
      return [this.isWaitingRoom(), ...sectionIds].join();
    });
    effect(() => {
      listKey();
      // The effect also runs once at the start. That does no harm, because closeMemberPage returns
      // unless a member's page is showing.
      untracked(() => void this.closeMemberPage());
    });
  }

  ngOnInit(): void {
    // Inputs have no bound values yet in the constructor, so this can't move there.
    if (this.startsInWaitingRoom()) {
      this.table.startInWaitingRoom();
    }
  }

  /** Prepares the page for the club. If the person changes to another club later, the page is closed. */
  private async openClub(club: string): Promise<void> {
    // The effect also runs when other data of the same club changes. That must not reset the pane
    // or prepare the table again.
    if (this.openedClub === club) return;

    const hasChangedClub = this.openedClub !== '';
    if (hasChangedClub) {
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }
    // Set before the await, so that another call for the same club returns early while the first
    // one is still loading.
    this.openedClub = club;
    await Promise.all([this.table.pane.setRootPage(membersCenterSide, {}), this.table.prepareForClub()]);
  }

  /**
   * The template passes a plain string. The cast isn't checked at run time, so headings must use
   * keys that MemberSort knows.
   */
  protected sortBy(sort: string): void {
    this.table.sortBy(sort as MemberSort);
  }

  protected async manageColumns(): Promise<void> {
    // Passes the columns signal itself, not its current value. The arrow function keeps setColumns
    // bound to the table service.
    await this.centre.manageColumns(
      { columns: this.table.columns, setColumns: (columns) => this.table.setColumns(columns) },
      'columnHeading',
      'membersCenter',
    );
  }

  /** Opens a member's page beside the table. */
  protected async openMember(member: Contact): Promise<void> {
    const { table } = this;
    // A click on a row is ignored while a tool page is open or shirt numbers are edited, so that
    // it can't replace that work.
    const isTableInUse = table.isToolPageOpen() || !!this.editor.editedField();
    if (isTableInUse) return;
    // The open page may refuse to be left. Then nothing has changed yet, and the marked row still
    // matches the page.
    const canOpen = await table.pane.canLeave();
    if (!canOpen) return;

    const isAlreadyOpen = table.openMemberId() === member.userAccountId;
    if (isAlreadyOpen) return;

    // Marks the row before the page has loaded, so that a second click on it stops at the check
    // above.
    table.openMemberId.set(member.userAccountId);
    // Both conditions are needed: somebody with waiting data who is opened outside the waiting
    // room gets the normal member page.
    const isApplicant = this.isWaitingRoom() && !!member.address.waitingData;
    if (isApplicant) {
      await this.openApplicant(member);
    } else {
      await this.openMemberPage(member);
    }
  }

  private openMemberPage(member: Contact): Promise<void> {
    const { table } = this;
    // The form is shown if its column is visible or if the club has edited registration options. A
    // club without a value counts as 0 options.
    const isFormColumnVisible = !!table.columns()['reFormComplete']?.visible;
    const hasOwnQuestions = (table.currentClub().editedRegistrationOptions ?? 0) > 0;
    return table.pane.openPage(contactDetail, {
      contactId: member.userAccountId,
      contact: member,
      adminView: true,
      adminSource: 'membersCenter',
      showRegForm: isFormColumnVisible || hasOwnQuestions,
    });
  }

  private openApplicant(contact: Contact): Promise<void> {
    // The applicant's page calls this after every change, also after a decline, a return to the
    // waiting room or a simple edit. It is called once for each person decided, so guardians
    // accepted with a child are kept in the table too.
    const keepInTableIfAccepted = ({ userAccountId, address }: Contact) => {
      const isAccepted = address.acceptedById > 0;
      if (isAccepted) {
        this.table.keepInTable([userAccountId]);
      }
    };
    // With isMC, the applicant's page sends "clearSelection" when it is left. handlePaneMessage
    // then resets openMemberId, and the same row can be opened again.
    const inputs = { contact, isMC: true, updateContact: keepInTableIfAccepted };
    return this.table.pane.openPage(memberProfile, inputs);
  }

  private async closeMemberPage(): Promise<void> {
    const { pane, openMemberId } = this.table;
    // Only the two kinds of member page are closed. A tool page stays open when the list changes.
    const isMemberPageOpen = pane.isShowing(contactDetail) || pane.isShowing(memberProfile);
    if (!isMemberPageOpen) return;
    const canClose = await pane.canLeave();
    if (!canClose) return;

    // 0 means that no member is open. Without this reset, openMember would take the closed page
    // for an open one and ignore the next click on that row.
    openMemberId.set(0);
    await pane.returnToFirstPage();
  }

  /** Returns false if the person still wants to save the numbers that they have typed. */
  async confirmLeaving(): Promise<boolean> {
    await this.editor.cancelEditing();
    // Cancelling can end with the editor still open, so the answer is read from the editor's state
    // afterwards.
    const isStillEditing = !!this.editor.editedField();
    return !isStillEditing;
  }

  /** Moves to the next row with Enter, as in a spreadsheet. */
  protected focusNextField(event: Event): void {
    event.preventDefault();
    // Read from the DOM each time, so the order is the one on screen, whatever the current sorting
    // and search are.
    const fields = [...this.host.querySelectorAll<HTMLInputElement>('input.shirt')];
    const currentIndex = fields.indexOf(event.target as HTMLInputElement);
    // In the last row this is undefined and the focus stays where it is. For an element that isn't
    // in the list, the index is -1 and the first field is next.
    const nextField = fields[currentIndex + 1];
    nextField?.focus();
    // Selects the old number, so that typing replaces it.
    nextField?.select();
  }

  /** Shows the whole text of a note in a popover, because the cell is too small for it. */
  protected async showNotes(notes: string, event: Event): Promise<void> {
    // The click must not travel on to the elements around the note.
    event.stopPropagation();
    // Notes are free text, so they are escaped before they are passed on as content. Otherwise
    // characters such as "<" could be read as markup.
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
    // The list is fixed before the question, so the number in the question and the people who are
    // accepted stay the same even if the selection changes meanwhile.
    const applicants = this.selectedApplicants();
    const question = this.language.text('waitingRoom.acceptText', { count: applicants.length });
    const isSure = await this.alerts.confirm('waitingRoom.acceptAll', question, 'waitingRoom.accept');
    if (!isSure) return;

    // Collects everybody whom the decisions have accepted, including guardians who weren't
    // selected themselves.
    const acceptedIds = new Set<number>();
    // The run can be stopped. Whoever hasn't been accepted by then is missing from acceptedIds and
    // stays selected below.
    await this.progress.runWithProgress(
      'waitingRoom.accepting',
      applicants,
      async (applicant) => {
        // Guardians are accepted together with their child, so this person may already be accepted.
        if (acceptedIds.has(applicant.userAccountId)) return;

        // The result is empty if no decision was made. That applicant then counts as left over,
        // and the run goes on with the next one.
        const acceptedPeople = await this.decisions.decide(applicant, 'accept');
        for (const { userAccountId } of acceptedPeople || []) {
          acceptedIds.add(userAccountId);
        }
      },
      { canStop: true },
    );
    this.table.keepInTable([...acceptedIds]);
    // Leaves only the remaining applicants selected, so that the action can simply be started
    // again for them.
    this.table.selectOnly(applicants.filter(({ userAccountId }) => !acceptedIds.has(userAccountId)));
    // Must be read after selectOnly, because it counts the new selection. With 5 applicants of
    // whom 3 were accepted, 2 stay selected, so left is 2 and count is 5 - 2 = 3. Guardians who
    // were accepted but not selected aren't part of this count.
    const left = this.selectedApplicants().length;
    const count = applicants.length - left;
    void this.toasts.presentToast(this.language.text('waitingRoom.accepted', { count, left }));
  });

  /** Opens the page that deletes the selected members and can tell them why. */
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
    // This goes into the same stream that the constructor subscribes to, so the message comes back
    // to handlePaneMessage, like one from a button in the pane.
    this.paneMessages.rightBarMessages.next({ action: 'sendNotifications' });
  }

  protected showDeclined(): void {
    // setSearchTags takes the complete list, so the present tags are repeated and the new one
    // narrows or extends the same search.
    this.table.setSearchTags([...this.table.searchList(), DECLINED_TAG]);
  }

  /** Explains useful searches. The person can also switch the suggestions on again there. */
  protected async explainSearch(): Promise<void> {
    const paragraphs = this.searchHelpKeys().map((key) => {
      const text = this.language.text(`manageClub.membersCenter.${key}`);
      return markup`<p>${text}</p>`;
    });
    // reduce has no start value and would throw for an empty list. searchHelpKeys returns at least
    // four keys, so there is always a first paragraph.
    const message = paragraphs.reduce((text, paragraph) => markup`${text}${paragraph}`);
    // The button for switching the suggestions on only gets a label while they are hidden.
    const choice = await this.alerts.ask('manageClub.membersCenter.usefulSearches', message, {
      show: this.showsSearchHelp() ? undefined : 'paymentCentre.search.showHelp',
      cancel: 'Ok',
    });
    if (choice !== 'show') return;

    // Removes all tags, also the one for the waiting room, so that the suggestions start from an
    // empty search.
    this.table.setSearchTags([]);
    this.table.searchText.set('');
    await this.centre.updateSavedSearchHelp(true);
  }

  private searchHelpKeys(): string[] {
    const columns = this.table.columns();
    const keys = ['usefulSearchesExplain', 'explainOperators', 'explainKeywords'];
    // At most one of these two explanations is added. If both columns are optional, the one for
    // ehCovid wins.
    if (columns['ehCovid']?.optional) {
      keys.push('usefulSearchesExplainEH');
    } else if (columns['ngbReg']?.optional) {
      keys.push('usefulSearchesExplainNGB');
    }
    keys.push('explainWaiting');
    if (columns['reFormComplete']?.visible) {
      keys.push('explainRegFormComplete');
    }
    return keys;
  }

  protected hideSearchHelp(): Promise<void> {
    return this.centre.updateSavedSearchHelp(false);
  }

  protected selectMember({ userAccountId }: Contact, isSelected: boolean): void {
    // The id is removed first in both cases, so selecting somebody twice creates no duplicate.
    // With 3 and 5 selected, selecting 5 again gives 3, 5, and deselecting it gives 3.
    const otherIds = [...this.table.selectedIds()].filter((id) => id !== userAccountId);
    this.selectMembers(isSelected ? [...otherIds, userAccountId] : otherIds);
  }

  /** Selects members. If none is selected any more, this also closes the pane beside the table. */
  protected selectMembers(ids: readonly number[]): void {
    this.table.selectOnly(ids.map((userAccountId) => ({ userAccountId })));
    // Evaluated after the new selection is set. An open tool page keeps the pane even if nobody is
    // selected.
    const isPaneNeeded = this.table.selectedUsers().length > 0 || this.table.isToolPageOpen();
    if (!isPaneNeeded) {
      this.table.openMemberId.set(0);
      void this.table.pane.returnToFirstPage();
    }
  }

  protected retry(): Promise<void> {
    return this.table.reloadMembers();
  }

  /** Does what a button in the pane or on a member's page has asked for, such as starting a tool. */
  private async handlePaneMessage(message: RightBarMessage): Promise<void> {
    const { table } = this;
    // Messages that belong to no tool are normal here. They skip the next two blocks and are
    // compared with the actions at the end.
    const tool = memberTools.find(({ action }) => action === message.action);
    const needsMembers = !!tool && !tool.worksWithoutMembers;
    // The list is undefined until it has loaded. An empty list passes, because it is a known
    // result.
    if (needsMembers && !table.viewMembers()) {
      void this.toasts.presentToast('membersCenter.chase.notReady');
      return;
    }

    if (tool) {
      // Only some kinds of message carry a contact, so its presence is tested first. Tools get
      // undefined otherwise.
      const contact = 'contact' in message ? message.contact : undefined;
      // Awaited, so that the checks below only run after the tool has finished.
      await tool.run?.(table, this.injector, contact);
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
    // Looked up again by id, because the contact in the message may be older than the table's
    // data.
    const member = this.table.membersById().get(userAccountId);
    // openMember ignores a member who counts as open, so the mark has to go first. If the member
    // is no longer in the table, it stays cleared.
    this.table.openMemberId.set(0);
    if (member) {
      await this.openMember(member);
    }
  }

  /** The text of a cell in columns without their own template. */
  protected cellText(member: Contact, column: string): string | number {
    const text = (key: string, values?: Record<string, unknown>) => this.language.text(key, values);
    // A time of 0 or less means that there is no date, and the cell stays empty instead of showing
    // a day in 1970.
    const formatDay = (time: number, format: string) => (time > 0 ? this.dates.toFormat(time, format) : '');
    const tableMember = this.table.tableMemberOf()(member);
    switch (column) {
      case 'dob': {
        const age = ageOf(member.dob);
        // A known age follows the birthday in brackets. Without one, birthdayOrEmpty decides what
        // is shown.
        return age === 'Unknown' ? birthdayOrEmpty(member.dob) : `${member.dob} (${age})`;
      }
      case 'gender': {
        const gender = parseGender(member.gender);
        // If the gender can't be parsed, the empty result is returned as it is and no translation
        // key is built from it.
        return gender && text(`contactDetail.genders.${gender}`);
      }
      case 'created':
        return formatDay(member.address.createdTimestamp, 'd MMM yyyy');
      case 'joined':
        // A missing number of days is shown as 0 days.
        return text('paymentCentre.days', { count: tableMember.daysSinceJoined ?? 0 });
      case 'active':
        return this.activityText(tableMember.daysSinceActive);
      case 'family':
        return this.familyText(member);
      default:
        // Columns without a case of their own get their text from profileValue, which receives the
        // lookups and formatters as arguments.
        return profileValue(column, tableMember, {
          labels: this.table.contactLabelsById(),
          seasonId: this.table.optInSeasonId(),
          formatDay: formatDay,
          signedMemberIds: this.table.signedMemberIds(),
          translate: text,
          formatYesOrNo: (isYes) => text(isYes ? 'Yes' : 'No'),
        });
    }
  }

  /** When a member last used the app, such as "3 days". */
  private activityText(daysSinceActive: number): string {
    // The order of these checks matters, because each one relies on the earlier ones. For example,
    // 10000 gives "never", 0 gives "now", 0.4 gives the text for the last day, and 3 is passed on
    // as a count of days.
    if (daysSinceActive >= NEVER_ACTIVE_DAYS) return this.language.text('paymentCentre.never');
    if (daysSinceActive <= 0) return this.language.text('membersCenter.now');
    if (daysSinceActive < 1) return this.language.text('membersCenter.lastDay');
    return this.language.text('paymentCentre.days', { count: daysSinceActive });
  }

  /** The names of the member's guardians and dependants. */
  private familyText(member: Contact): string {
    const { guardiansList, dependantsList } = this.table.tableMemberOf()(member);
    const guardianIds = guardianIdsOf(member, member.addressBookId);
    const dependantIds = dependantIdsOf(member, member.addressBookId);
    // The table's list supplies the names, and the ids decide who counts. A guardian in the list
    // whose id isn't among guardianIds is left out.
    const guardians = guardiansList.filter(({ userAccountId }) => guardianIds.includes(userAccountId));
    const dependants = dependantsList
      .map(({ contact }) => contact)
      .filter(({ userAccountId }) => dependantIds.includes(userAccountId));
    const isChild = !isAdult(ageOf(member.dob));
    // A child without guardians gets a text of its own, even if dependants were found.
    if (isChild && !guardians.length) return this.language.text('membersCenter.family.none');

    const texts = [
      this.namesOfRelatives('guardians', guardians),
      this.namesOfRelatives('dependants', dependants),
    ];
    // Empty texts are removed first, so the separator only appears if there are both guardians and
    // dependants.
    return texts.filter(Boolean).join(' · ');
  }

  private namesOfRelatives(
    kind: 'guardians' | 'dependants',
    relatives: Pick<Contact, 'firstName' | 'lastName'>[],
  ): string {
    if (!relatives.length) return '';

    const names = relatives.map(fullName).join(', ');
    return this.language.text(`membersCenter.family.${kind}`, { names });
  }

  protected readonly markIcons = personMarks;
  protected readonly marksOf = personMarksOf;

  /** Whether a member has said that they stay for the season or leave. Undefined if they haven't answered. */
  protected optInAnswer({ address }: Contact): 'in' | 'out' | undefined {
    const seasonId = this.table.optInSeasonId();
    if (!seasonId) return undefined;
    // Answers count only for the current season. If that is 12, requireOptInSeasonId 12 gives "in"
    // and optedOutSeasonId 12 gives "out", while 11 in both gives undefined. If both are 12, "in"
    // wins.
    if (address.requireOptInSeasonId === seasonId) return 'in';
    return address.optedOutSeasonId === seasonId ? 'out' : undefined;
  }

  protected readonly isDeleted = isDeletedMember;

  protected openPane(): void {
    this.table.pane.isOpen.set(true);
  }
}

/** After this number of days without activity, the table shows "never". */
const NEVER_ACTIVE_DAYS = 10_000;
