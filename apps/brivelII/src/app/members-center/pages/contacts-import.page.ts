/*
 * Turns spreadsheet rows into an editable table, checks them, and adds the people to a team one
 * after the other. `ngOnInit` builds the rows and columns, and later edits replace these two
 * signals and run `checkValid` again. This check marks the cells, chooses the message and sets
 * `minimumFieldsReady`, which permits the comparison with existing members. `startImport` asks for
 * a team and a confirmation before `importRows` sends the requests. People who weren't added
 * return to the same table with their reasons, where they can be corrected or downloaded.
 */
import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { mailPreview } from '@app/chats/chats.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { MembersService } from '@app/contacts/data/members.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { VirtualList } from '@app/shared/virtual-list';
import { fullName, isDeletedMember } from '@common/members';
import { mayBeSamePerson } from '@common/same-person';
import { wait, withTimeout } from '@common/wait';
import type { NewContact } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import {
  checkCells,
  type ColumnType,
  createImportTable,
  dataChoices,
  DELETE_COLUMN,
  findColumnProblem,
  findExistingMemberRowIds,
  type ImportCell,
  type ImportColumn,
  type ImportRow,
  lacksNameOrEmail,
  questionColumnTypes,
  toNewContact,
} from '../data/contacts-table';
import { createMobileReader } from '../data/mobile-reader';

/** The pause between two requests, in milliseconds. */
const REQUEST_PAUSE_MS = 100;
/**
 * Limits the wait in `ngOnInit`, so that a slow member list can't hold back the first check for
 * long.
 */
const MEMBERS_TIMEOUT_MS = 5000;
/**
 * The estimated height of a row in pixels for the virtual list, and also the margin when it
 * scrolls to a problem.
 */
const ROW_HEIGHT = 49;
const HEADER_HEIGHT = 41;
/** The maximum number of names in an alert. */
const MAX_LISTED_NAMES = 20;

/**
 * `number` is the current position in the table, counted from 1, and changes when rows above are
 * removed. `id` stays with the row, so all lookups use `id`.
 */
type NumberedRow = ImportRow & { number: number; isKnown: boolean };

/** Shows a spreadsheet as a table. The person checks its columns and cells, and then adds everybody to the club. */
@Component({
  selector: 'app-contacts-import',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  templateUrl: './contacts-import.page.html',
  styleUrl: './contacts-import.page.css',
})
export class ContactsImportComponent extends FormScreen<'complete' | 'otherFile'> implements OnInit {
  private readonly addressBook = inject(AddressBookService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly members = inject(MembersService);
  private readonly modals = inject(ModalService);
  private readonly progress = inject(ProgressService);
  private readonly questions = inject(ClubRegistrationOptionsService);
  private readonly roles = inject(ClubRolesService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);

  /** The rows of the spreadsheet. */
  readonly data = input.required<string[][]>();
  readonly nameRef = input('');
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();

  protected readonly rows = signal<ImportRow[]>([]);
  protected readonly columns = signal<ImportColumn[]>([]);
  /**
   * Starts with the standard choices. `ngOnInit` adds the club's own questions if it has any.
   */
  private readonly columnTypes = signal<readonly ColumnType[]>(dataChoices);
  protected readonly errorMessage = signal({ message: 'contactsImport.begin', type: 'inst' });
  protected readonly sendImmediately = signal(false);
  /**
   * True once columns, names and email addresses have passed the check. While it is false, no row
   * is marked as a known member.
   */
  protected readonly minimumFieldsReady = signal(false);
  protected readonly viewReady = signal(false);
  /**
   * Set by each change to the table and cleared after an import, so that leaving the page asks
   * only about newer changes.
   */
  private readonly hasEdits = signal(false);
  /** True if members were added, so that the table of members has to be updated. */
  protected readonly hasImported = signal(false);

  /**
   * Undefined until the address book delivers its first value, so the computed list below falls
   * back to an empty one.
   */
  private readonly allMembers = toSignal(this.addressBook.viewAddressBook);
  private readonly currentMembers = computed(() =>
    (this.allMembers() ?? []).filter((member) => !isDeletedMember(member)),
  );
  /**
   * Runs again when rows, columns, members or `minimumFieldsReady` change. The comparison with all
   * members is skipped while the flag is false, because the columns may not yet tell which cell
   * holds a name.
   */
  private readonly numberedRows = computed<NumberedRow[]>(() => {
    const rows = this.rows();
    const columns = this.columns();
    let existingMemberIds = new Set<number>();
    if (this.minimumFieldsReady()) {
      existingMemberIds = findExistingMemberRowIds(rows, columns, this.currentMembers());
    }
    return rows.map((row, index) => ({
      ...row,
      number: index + 1,
      isKnown: existingMemberIds.has(row.id),
    }));
  });
  /**
   * Despite its name, `valid` holds the name of a cell's problem, so a filled value means that
   * something is wrong.
   */
  protected readonly problemRows = computed(() =>
    this.numberedRows().filter(
      ({ cells, refusal, isKnown }) => refusal || isKnown || cells.some(({ valid }) => valid),
    ),
  );
  /**
   * Lower than every row ID, so the first search starts at the top.
   */
  private lastShownProblemId = -1;
  /**
   * The index of the recognised heading row in the spreadsheet. It is negative if none was found.
   */
  private headingRow = -1;
  /** Rows with errors that the person has left out. */
  private readonly rowsLeftOut = signal<readonly ImportRow[]>([]);
  /** The number of columns whose kind of data isn't known yet. */
  protected readonly unknownColumnCount = computed(() => this.columns().filter(({ field }) => !field).length);

  /**
   * The rows that the person can leave out. These are the rows without a valid name or email address. If there are
   * none, they are the rows of people who seem to be members already.
   */
  protected readonly removableRows = computed(() => {
    // Known members can only be offered when this list is empty, so incomplete rows are always
    // dealt with first.
    const incompleteRows = this.rows().filter(lacksNameOrEmail);
    const areKnown = !incompleteRows.length;
    const rows = areKnown ? this.numberedRows().filter(({ isKnown }) => isKnown) : incompleteRows;
    return { ids: new Set(rows.map(({ id }) => id)), areKnown };
  });

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly list = new VirtualList<NumberedRow>({
    rows: this.numberedRows,
    // Rows are identified by ID and not by position, so they keep their identity when others are
    // removed.
    key: ({ id }) => id,
    estimatedHeight: () => ROW_HEIGHT,
    scroller: this.scroller,
    body: this.body,
    // The table header covers the top of the scroll area, so a row behind it doesn't count as
    // visible.
    coveredHeight: () => HEADER_HEIGHT,
  });

  protected readonly preview = new Task(async () => {
    const { title = '' } = this.currentClub();
    const subject = this.language.text('contactsImport.subject', { club: title });
    const html = await this.members.createInvitationPreview(title, this.currentUser().firstName);
    // Without a preview from the service, no modal is opened.
    if (html) {
      await this.modals.open(mailPreview, { subject, html });
    }
  });

  /**
   * Each step can end the import before anything is sent: no chosen team, no player role, or no
   * confirmation.
   */
  protected readonly startImport = new Task(async () => {
    const teams = await this.teamChooser.chooseTeam(this.currentUser(), 'event', {
      allSections: true,
      notMultiple: true,
    });
    // `teams` is missing if nothing was chosen. As only a single team is wanted, the first entry
    // is enough.
    const [team] = teams ?? [];
    if (!team) return;

    const clubRoles = await this.roles.getRoles();
    // Everybody is added with this role, so the import can't start in a club that lacks it.
    const playerRole = clubRoles.find(({ name }) => name === 'Player');
    if (!playerRole) {
      void this.toasts.presentToast('contactsImport.noPlayer');
      return;
    }

    const questionKey = this.sendImmediately() ? 'questionInvite' : 'question';
    const question = this.language.text(`contactsImport.${questionKey}`, {
      count: this.rows().length,
      name: team.name,
    });
    const isSure = await this.alerts.confirm('contactsImport.header', question, 'contactsImport.continue');
    if (isSure) {
      await this.importRows(team.contactLabelId, playerRole.clubRoleId);
    }
  });

  /**
   * The order matters. The table needs its column choices before it is shown, the heading question
   * comes before the first check so that headings aren't checked as a person, and the members have
   * to be awaited before they are compared.
   */
  async ngOnInit(): Promise<void> {
    const { rows, columns, headingRow } = createImportTable(this.data());
    this.rows.set(rows);
    this.columns.set(columns);
    this.headingRow = headingRow;
    const hasQuestions = (this.currentClub().editedRegistrationOptions ?? 0) > 0;
    if (hasQuestions) {
      await this.addQuestionsToColumnTypes();
    }
    this.viewReady.set(true);
    if (headingRow >= 0) {
      await this.offerToRemoveHeadings();
    }
    // On a new device, the members may not be loaded yet. They are needed to recognise people who are already in the
    // club.
    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    await this.checkValid();
  }

  private async addQuestionsToColumnTypes(): Promise<void> {
    const questions = await this.questions.reloadClubRegistrationOptions(this.currentClub());
    // "Delete" stays the last choice.
    const standardTypes = dataChoices.slice(0, -1);
    // Kept as a list, so that it can be spread behind the questions.
    const deleteChoice = dataChoices.slice(-1);
    // If the questions can't be loaded, the standard choices remain.
    this.columnTypes.set([...standardTypes, ...questionColumnTypes(questions || []), ...deleteChoice]);
  }

  /** Asks whether the recognised row really contains headings, and removes it together with the rows above it. */
  private async offerToRemoveHeadings(): Promise<void> {
    // Converts the index to a row count. With the headings at index 2, the question mentions row 3
    // and `slice(3)` removes the rows 0, 1 and 2.
    const rowNumber = this.headingRow + 1;
    const text = (key: string) => this.language.text(`contactsImport.${key}`, { count: rowNumber });
    const isHeadingRow = await this.alerts.confirm(
      text('headingRow'),
      text('headingRowText'),
      text('headingRowYes'),
    );
    if (isHeadingRow) {
      this.rows.update((rows) => rows.slice(rowNumber));
    }
  }

  protected columnTypeName({ field, label }: ColumnType): string {
    // Uses the last part of a dotted field, so "a.b" becomes "b". A column without a field gets
    // the name for "unset". A label of its own takes precedence over both.
    const fieldName = field.split('.').at(-1) || 'unset';
    return label ?? this.language.text(`contactsImport.columns.${fieldName}`);
  }

  /** Asks what a column contains, or whether to delete it. */
  protected async setColumn(columnIndex: number): Promise<void> {
    const column = this.columns()[columnIndex];
    if (!column) return;

    const choices = this.columnTypes().map((columnType) => ({
      label: this.columnTypeName(columnType),
      value: columnType,
      checked: columnType.field === column.field,
    }));
    // The heading may be empty if its row was deleted.
    const heading = column.heading.trim() || undefined;
    const columnType = await this.alerts.choose('contactsImport.setColumn', heading, choices, 'Ok', {
      subHeader: 'contactsImport.setColumnText',
    });
    // Closing the question without an answer leaves the column as it was.
    if (!columnType) return;

    this.hasEdits.set(true);
    if (columnType.field === DELETE_COLUMN) {
      this.columns.update((columns) => withoutItem(columns, columnIndex));
      // Cells belong to columns only by their index, so the same index has to disappear from each
      // row. Otherwise all later cells would move under the wrong heading.
      this.rows.update((rows) => rows.map((row) => ({ ...row, cells: withoutItem(row.cells, columnIndex) })));
    } else {
      // Built from the ID and heading only, so that a label from the previous choice doesn't
      // survive.
      const changedColumn = { id: column.id, heading: column.heading, ...columnType };
      this.columns.update((columns) => withReplacedItem(columns, columnIndex, changedColumn));
    }
    await this.checkValid();
  }

  /** Removes all columns without a known kind of data, because most lists contain more than the club needs here. */
  protected async deleteUnknownColumns(): Promise<void> {
    this.hasEdits.set(true);
    // Has to be calculated before the columns are filtered, because the rows need the old indexes.
    // With the fields "fullName", none and "mobile" it is true, false, true, and each row keeps
    // its cells 0 and 2.
    const isKnownColumn = this.columns().map(({ field }) => !!field);
    this.columns.update((columns) => columns.filter((_, index) => isKnownColumn[index]));
    this.rows.update((rows) =>
      rows.map((row) => ({ ...row, cells: row.cells.filter((_, index) => isKnownColumn[index]) })),
    );
    await this.checkValid();
  }

  /** Removes the `removableRows` from the table. They appear again when all other people have been added. */
  protected async leaveOutRows(): Promise<void> {
    this.hasEdits.set(true);
    // Read before the rows change, because this computed value would then describe a different set
    // of rows.
    const { ids, areKnown } = this.removableRows();
    // If both the name and the email address are wrong, the missing name is given as the reason.
    const findReason = ({ cells }: ImportRow) => {
      if (areKnown) return 'known';
      const hasNoName = cells.some(({ valid }) => valid === 'noName');
      return hasNoName ? 'noName' : 'badEmail';
    };
    const removedRows = this.rows()
      .filter(({ id }) => ids.has(id))
      .map((row) => ({ ...row, refusal: this.language.text(`contactsImport.marks.${findReason(row)}`) }));
    this.rowsLeftOut.update((rows) => [...rows, ...removedRows]);
    this.rows.update((rows) => rows.filter(({ id }) => !ids.has(id)));
    // Known members can only be left out after a full check, which has already shown the message
    // about phone numbers. With incomplete rows, the check stopped before that message, so it has
    // to be able to appear now.
    await this.checkValid({ isQuiet: areKnown });
  }

  protected async deleteRow(deletedRow: ImportRow): Promise<void> {
    this.hasEdits.set(true);
    // Compares IDs, because the table works with the copies from `numberedRows` and not with these
    // objects.
    this.rows.update((rows) => rows.filter(({ id }) => id !== deletedRow.id));
    await this.checkAgain();
  }

  protected async editCell(editedRow: NumberedRow, columnIndex: number): Promise<void> {
    const column = this.columns()[columnIndex];
    const cell = editedRow.cells[columnIndex];
    if (!column || !cell) return;

    const value = await this.alerts.prompt(
      this.columnTypeName(column),
      editedRow.refusal,
      { value: cell.value },
      'Ok',
      { subHeader: this.language.text('contactsImport.row', { number: editedRow.number }) },
    );
    // Stops if the prompt was cancelled or the value is the same, so that neither counts as an
    // edit.
    if (value === undefined || value === cell.value) return;

    this.hasEdits.set(true);
    // Starts without a problem. `checkAgain` then decides whether the new value is acceptable.
    const correctedCell: ImportCell = { value, valid: '' };
    this.rows.update((rows) =>
      rows.map((row) => {
        if (row.id !== editedRow.id) return row;
        const cells = withReplacedItem(row.cells, columnIndex, correctedCell);
        // The old refusal was about the previous value, so it is removed together with it.
        return { ...row, refusal: undefined, cells };
      }),
    );
    await this.checkAgain();
  }

  /** The column, value and problem of a cell, for people who can't see the table. */
  protected describeCell(row: NumberedRow, columnIndex: number): string {
    const cell = row.cells[columnIndex];
    const column = this.columns()[columnIndex];
    const isExistingMember = row.isKnown && this.isNameColumn(columnIndex);
    // A problem in the cell itself is more urgent than the hint that the person is already a
    // member.
    const problem = cell?.valid || (isExistingMember ? 'known' : '');
    // The refusal concerns the whole row, so it is read out just once, with the first cell.
    const isFirstColumn = columnIndex === 0;
    const texts = [
      column && this.columnTypeName(column),
      cell?.value,
      problem && this.language.text(`contactsImport.marks.${problem}`),
      isFirstColumn ? row.refusal : '',
    ];
    return texts.filter(Boolean).join(', ');
  }

  protected isNameColumn(columnIndex: number): boolean {
    const field = this.columns()[columnIndex]?.field;
    return field === 'fullName' || field === 'lastName';
  }

  /** Scrolls to the next row with a problem. After the last one, it begins again at the top. */
  protected async showNextProblem(): Promise<void> {
    const problemRows = this.problemRows();
    // Relies on rows in ascending order of ID. With problems in the rows 2, 5 and 9 and row 5
    // shown last, row 9 follows, and then row 2 again. This still works if the last shown row has
    // been removed.
    const nextRow = problemRows.find(({ id }) => id > this.lastShownProblemId) ?? problemRows[0];
    if (!nextRow) return;

    this.lastShownProblemId = nextRow.id;
    await this.list.scrollToRow(nextRow.id, { margin: ROW_HEIGHT });
  }

  protected explain(event: Event, topic: 'customise' | 'send'): void {
    const heading = `contactsImport.${topic}`;
    void this.moreInfo.moreInfo(event, { heading, message: `${heading}Explain` });
  }

  protected async chooseOtherFile(): Promise<void> {
    const canLeave = await this.canLeave();
    if (canLeave) {
      await this.close('otherFile');
    }
  }

  /**
   * Even if the person just closes the page, the caller has to learn that members were added.
   */
  protected override resultOnDismiss() {
    return this.hasImported() ? 'complete' : undefined;
  }

  /**
   * A running import also counts as unsaved, because leaving would interrupt it.
   */
  protected override hasUnsaved(): boolean {
    return this.hasChanges() || this.startImport.running();
  }

  /**
   * An empty table has nothing left to lose, even after edits.
   */
  protected readonly hasChanges = () => this.hasEdits() && this.rows().length > 0;

  /**
   * After a partial import, the text is about the remaining people and not about the whole list.
   */
  protected override confirmDiscard(): Promise<boolean> {
    const text = this.hasImported() ? 'contactsImport.leaveRest' : 'contactsImport.leaveText';
    return this.alerts.confirm('contactsImport.leave', text, 'contactsImport.leaveYes');
  }

  private checkAgain(): Promise<void> {
    return this.checkValid({ isQuiet: true });
  }

  /** Checks all cells. `isQuiet` leaves out the message about phone numbers, which the person has already seen. */
  private async checkValid({ isQuiet } = { isQuiet: false }): Promise<void> {
    // Reset first, so that each early return below leaves it false, and so that changing the rows
    // doesn't start a comparison with the members halfway through.
    this.minimumFieldsReady.set(false);
    // Columns come first, because cells can only be judged once it is clear what they contain.
    const columnProblem = findColumnProblem(this.columns());
    if (columnProblem) {
      // Columns that still have to be set are a normal step, so this appears as an instruction and
      // not as an error.
      this.showCheckResult(columnProblem, columnProblem === 'unset' ? 'inst' : 'error');
      return;
    }

    // Stands in when there is no column with mobile numbers, so that the real reader is only
    // created if it is needed.
    let readMobile: (text: string) => string | undefined = () => undefined;
    const hasMobileNumbers = this.columns().some(({ field }) => field === 'mobile');
    if (hasMobileNumbers) {
      const userNumber = this.currentUser().mobiles?.[0]?.number;
      readMobile = await createMobileReader(userNumber, this.currentClub().countryCode);
    }
    const { countryCode } = this.currentClub();
    const rows = checkCells(this.rows(), this.columns(), this.data(), readMobile, countryCode);
    this.rows.set(rows);
    // Collects the different problems of all cells, so that the messages below can be chosen by
    // importance and not by position.
    const cellProblems = new Set(rows.flatMap(({ cells }) => cells.map(({ valid }) => valid)));
    // Bad email addresses and missing names end the check here, with `minimumFieldsReady` still
    // false. Problems with phone numbers and dates further down don't prevent it from becoming
    // true.
    if (cellProblems.has('badEmail')) {
      this.showCheckResult('badEmail', 'error');
      return;
    }
    if (cellProblems.has('noName')) {
      this.showCheckResult('nameless', 'error');
      return;
    }

    const hasBadMobileNumbers = cellProblems.has('badTel') || cellProblems.has('missingTel');
    if (hasBadMobileNumbers && !isQuiet) {
      void this.toasts.presentToast('contactsImport.badMobiles', 'contactsImport.mobiles');
    }
    this.minimumFieldsReady.set(true);
    // A bad date hides the hint about existing members, as there is room for one message only.
    if (cellProblems.has('badDate')) {
      this.showCheckResult('badDate', 'error');
    } else {
      // People who import the same list again have to know that this doesn't update existing members.
      const hasExistingMembers =
        findExistingMemberRowIds(rows, this.columns(), this.currentMembers()).size > 0;
      this.showCheckResult(hasExistingMembers ? 'known' : 'done', 'inst');
    }
  }

  private showCheckResult(result: string, type: 'inst' | 'error'): void {
    this.errorMessage.set({ message: `contactsImport.checks.${result}`, type });
  }

  private async importRows(contactLabelId: number, clubRoleId: number): Promise<void> {
    // Has to run while the table still contains all rows, because it looks for the headings among
    // them.
    this.removePersonalHeadings();
    const options = {
      sendsInvite: this.sendImmediately(),
      inactive: this.currentClub().registrationSettings?.newMembersInactive,
    };
    // Both are filled row by row, so they are correct even if the import is stopped halfway. A row
    // without an entry in `refusals` was never tried.
    const addedIds = new Set<number>();
    const refusals = new Map<number, string>();
    const isComplete = await this.progress.runWithProgress(
      'contactsImport.importing',
      this.rows(),
      async (row) => {
        // This prevents all rows from being compared with the members again after each new person.
        this.minimumFieldsReady.set(false);
        // This reason is shown if the person stops the import before the answer arrives.
        refusals.set(row.id, this.language.text('contactsImport.unanswered'));
        let refusal = '';
        const person = toNewContact(row, this.columns(), options, this.data());
        const newMember = await this.addressBook.inviteUser(person, contactLabelId, clubRoleId, (error) => {
          // The explanation about the birthday is more helpful than the general error, so it is
          // used whenever it applies.
          refusal = this.explainMissingBirthday(person) ?? error;
        });
        // Replaces the provisional reason as soon as the answer is there.
        refusals.set(row.id, refusal);
        if (newMember) {
          addedIds.add(row.id);
        }
        await wait(REQUEST_PAUSE_MS);
      },
      { canStop: true },
    );
    if (addedIds.size) {
      this.hasImported.set(true);
    }
    this.hasEdits.set(false);
    const remainingRows = this.collectRemainingRows(addedIds, refusals);
    // These rows are already part of `remainingRows`. If they stayed here, the next import would
    // list them twice.
    this.rowsLeftOut.set([]);
    // Success needs both conditions: a complete run can still have refused rows or rows that were
    // left out.
    if (isComplete && !remainingRows.length) {
      void this.toasts.presentToast('contactsImport.success');
      await this.close('complete');
    } else {
      await this.showRemainingRows(remainingRows, addedIds.size);
    }
  }

  /** Says how to add somebody who may be the child of a member with the same address. */
  private explainMissingBirthday(person: NewContact): string | undefined {
    const addressOwner = this.addressBook.findMemberByContactDetails(person);
    // If the club has only entered the others with this address, they can share it.
    const isTaken = !!addressOwner && !addressOwner.address.contactAccount;
    // The general error is enough if the address is free, a birthday was given, or both are
    // probably the same person.
    if (!isTaken || person.dob || mayBeSamePerson(addressOwner, person)) return undefined;

    const names = { child: person.firstName ?? '', parent: fullName(addressOwner) };
    return this.language.text('contactsImport.needsBirthday', names);
  }

  /**
   * Without a heading row, the first person's data is used as headings. It has to disappear when this person is added.
   */
  private removePersonalHeadings(): void {
    const rows = this.rows();
    // Without a recognised heading row, `headingRow` is -1 and the first row, with ID 0, supplied
    // the headings.
    const headingRowId = Math.max(0, this.headingRow);
    const isHeadingRowImported = rows.some(({ id }) => id === headingRowId);
    // If that row is still in the table, all headings are its data and are cleared. Otherwise a
    // heading is cleared only if some row has the same value in that column.
    const isPersonal = (heading: string, columnIndex: number) =>
      isHeadingRowImported || rows.some(({ cells }) => cells[columnIndex]?.value === heading);
    this.columns.update((columns) =>
      columns.map((column, index) =>
        isPersonal(column.heading, index) ? { ...column, heading: '' } : column,
      ),
    );
  }

  /** The rows that weren't added, with the reasons. This includes the rows that the person has left out. */
  private collectRemainingRows(
    addedIds: ReadonlySet<number>,
    refusals: ReadonlyMap<number, string>,
  ): ImportRow[] {
    // A row that wasn't tried gets an undefined refusal here, which `listRefusals` uses to leave
    // it out.
    const failedRows = this.rows()
      .filter(({ id }) => !addedIds.has(id))
      .map((row) => ({ ...row, refusal: refusals.get(row.id) }));
    // Makes sure that the refusal is defined, so that people who were left out on purpose are
    // still listed.
    const rowsLeftOut = this.rowsLeftOut().map((row) => ({ ...row, refusal: row.refusal ?? '' }));
    // Restores the order of the spreadsheet, which `showNextProblem` depends on.
    return [...failedRows, ...rowsLeftOut].sort((rowA, rowB) => rowA.id - rowB.id);
  }

  /** Shows only the rows that weren't added, and asks whether to correct or download them. */
  private async showRemainingRows(remainingRows: ImportRow[], addedCount: number): Promise<void> {
    this.rows.set(remainingRows);
    // The table has new content, so the search for problems begins at the top again.
    this.lastShownProblemId = -1;
    // Set directly, because the cells keep the marks from the last check. A single row without a
    // valid name or email address is enough to keep it false.
    this.minimumFieldsReady.set(!remainingRows.some(lacksNameOrEmail));
    const result = this.language.text('contactsImport.result', {
      added: addedCount,
      left: remainingRows.length,
    });
    // This is finished text with the two numbers filled in, whereas the checks store a translation
    // key here.
    this.errorMessage.set({ message: result, type: 'inst' });
    const choice = await this.alerts.ask(
      'contactsImport.finished',
      this.listRefusals(remainingRows),
      {
        cancel: '',
        correct: 'contactsImport.correct',
        download: 'contactsImport.download',
        ok: 'Ok',
      },
      { subHeader: result, backdropDismiss: false },
    );
    // After a download the page stays open, so the same people can still be corrected here. Only
    // "Ok" closes it.
    if (choice === 'download') {
      await this.downloadRemainingRows();
    }
    if (choice === 'ok') {
      await this.close('complete');
    }
  }

  /** The names of people who weren't added, with the reasons. */
  private listRefusals(remainingRows: readonly ImportRow[]): ReturnType<typeof markup> {
    // After the person has stopped the import, some rows have no reason, because they weren't tried.
    const refusedRows = remainingRows.filter(({ refusal }) => refusal !== undefined);
    const listedRows = refusedRows.slice(0, MAX_LISTED_NAMES);
    const paragraphs = listedRows.map(
      (row) => markup`<p><strong>${this.personName(row)}</strong><br>${row.refusal ?? ''}</p>`,
    );
    // With 25 refused people, 20 are named and the last paragraph counts the other 5.
    const otherCount = refusedRows.length - listedRows.length;
    if (otherCount) {
      paragraphs.push(markup`<p>${this.language.text('contactsImport.others', { count: otherCount })}</p>`);
    }
    // Joins the paragraphs with the same tag instead of as plain strings, so that the result is
    // still markup.
    return paragraphs.reduce((text, paragraph) => markup`${text}${paragraph}`, markup``);
  }

  private personName(row: ImportRow): string {
    // Only the name is read from the result, so these options have no effect on it.
    const options = { sendsInvite: false, inactive: undefined };
    const { firstName, lastName } = toNewContact(row, this.columns(), options);
    return fullName({ firstName, lastName });
  }

  /** Downloads a list of the people who weren't added, with the reasons, so that it can be corrected. */
  private async downloadRemainingRows(): Promise<void> {
    // Headings can be empty, for example after `removePersonalHeadings`. The name of the column
    // type then takes their place.
    const headings = this.columns().map((column) => column.heading || this.columnTypeName(column));
    const rows = this.rows().map(({ cells, refusal = '' }) => [...cells.map(({ value }) => value), refusal]);
    // The refusal is an additional last cell in each row, so the headings need one more entry to
    // have the same length.
    const refusalHeading = '';
    await this.downloads.makeCVS([...headings, refusalHeading], rows, 'not_imported');
  }
}

/**
 * Both helpers return a new list and leave the given one unchanged, as the signals need. An index
 * outside the list removes or replaces nothing.
 */
const withoutItem = <Item>(list: readonly Item[], removedIndex: number) =>
  list.filter((_, index) => index !== removedIndex);
const withReplacedItem = <Item>(list: readonly Item[], replacedIndex: number, newItem: Item) =>
  list.map((item, index) => (index === replacedIndex ? newItem : item));
