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
import { wait, withTimeout } from '@common/wait';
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
  findRepeatedRowIds,
  type ImportColumn,
  type ImportRow,
  lacksNameOrEmail,
  questionColumnTypes,
  toNewContact,
} from '../data/contacts-table';
import { createMobileReader } from '../data/mobile-reader';

/** The pause between two requests, in milliseconds. */
const REQUEST_PAUSE_MS = 100;
const MEMBERS_TIMEOUT_MS = 5000;
const ROW_HEIGHT = 49;
const HEADER_HEIGHT = 41;
/** The maximum number of names in an alert. */
const MAX_LISTED_NAMES = 20;

type NumberedRow = ImportRow & { number: number; isRepeated: boolean; isKnown: boolean };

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
  private readonly columnTypes = signal<readonly ColumnType[]>(dataChoices);
  protected readonly errorMessage = signal({ message: 'contactsImport.begin', type: 'inst' });
  protected readonly sendImmediately = signal(false);
  protected readonly minimumFieldsReady = signal(false);
  protected readonly viewReady = signal(false);
  private readonly hasEdits = signal(false);
  /** True if members were added, so that the table of members has to be updated. */
  protected readonly hasImported = signal(false);

  private readonly allMembers = toSignal(this.addressBook.viewAddressBook);
  private readonly currentMembers = computed(() =>
    (this.allMembers() ?? []).filter((member) => !isDeletedMember(member)),
  );
  private readonly numberedRows = computed<NumberedRow[]>(() => {
    const [rows, columns] = [this.rows(), this.columns()];
    const isReady = this.minimumFieldsReady();
    const repeated = isReady ? findRepeatedRowIds(rows, columns) : new Set<number>();
    const known = isReady
      ? findExistingMemberRowIds(rows, columns, this.currentMembers())
      : new Set<number>();
    return rows.map((row, at) => ({
      ...row,
      number: at + 1,
      isRepeated: repeated.has(row.id),
      isKnown: known.has(row.id),
    }));
  });
  protected readonly problemRows = computed(() =>
    this.numberedRows().filter(
      ({ cells, refusal, isRepeated, isKnown }) =>
        refusal || isRepeated || isKnown || cells.some(({ valid }) => valid),
    ),
  );
  private lastShownProblemId = -1;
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
    const unfit = this.rows().filter(lacksNameOrEmail);
    const rows = unfit.length ? unfit : this.numberedRows().filter(({ isKnown }) => isKnown);
    return { ids: new Set(rows.map(({ id }) => id)), areKnown: !unfit.length };
  });

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly list = new VirtualList<NumberedRow>({
    rows: this.numberedRows,
    key: ({ id }) => id,
    estimatedHeight: () => ROW_HEIGHT,
    scroller: this.scroller,
    body: this.body,
    coveredHeight: () => HEADER_HEIGHT,
  });

  protected readonly preview = new Task(async () => {
    const { title = '' } = this.currentClub();
    const html = await this.members.createInvitationPreview(title, this.currentUser().firstName);
    const subject = this.language.text('contactsImport.subject', { club: title });
    if (html) {
      await this.modals.open(mailPreview, { subject, html });
    }
  });

  protected readonly startImport = new Task(async () => {
    const chosen = await this.teamChooser.chooseTeam(this.currentUser(), 'event', {
      allSections: true,
      notMultiple: true,
    });
    const [label] = chosen ?? [];
    if (!label) return;

    const player = (await this.roles.getRoles()).find(({ name }) => name === 'Player');
    if (!player) return void this.toasts.presentToast('contactsImport.noPlayer');

    const question = this.language.text(
      `contactsImport.${this.sendImmediately() ? 'questionInvite' : 'question'}`,
      { count: this.rows().length, name: label.name },
    );
    const isMeant = await this.alerts.confirm('contactsImport.header', question, 'contactsImport.continue');
    if (isMeant) {
      await this.importRows(label.contactLabelId, player.clubRoleId);
    }
  });

  async ngOnInit(): Promise<void> {
    const { rows, columns, headingRow } = createImportTable(this.data());
    this.rows.set(rows);
    this.columns.set(columns);
    this.headingRow = headingRow;
    if ((this.currentClub().editedRegistrationOptions ?? 0) > 0) {
      const asked = await this.questions.getClubRegistrationOptions(this.currentClub(), true);
      const [others, last] = [dataChoices.slice(0, -1), dataChoices.slice(-1)];
      this.columnTypes.set([...others, ...questionColumnTypes(asked || []), ...last]);
    }
    this.viewReady.set(true);
    if (headingRow >= 0) {
      const text = (key: string) => this.language.text(`contactsImport.${key}`, { count: headingRow + 1 });
      const isHeading = await this.alerts.confirm(
        text('headingRow'),
        text('headingRowText'),
        text('headingRowYes'),
      );
      if (isHeading) {
        this.rows.update((all) => all.slice(headingRow + 1));
      }
    }
    // On a new device, the members may not be loaded yet. They are needed to recognise people who are already in the
    // club.
    await withTimeout(this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    await this.checkValid();
  }

  protected columnTypeName({ field, label }: ColumnType): string {
    return label ?? this.language.text(`contactsImport.columns.${field.split('.').at(-1) || 'unset'}`);
  }

  protected async setColumn(at: number): Promise<void> {
    const column = this.columns()[at];
    if (!column) return;

    const choice = await this.alerts.choose(
      'contactsImport.setColumn',
      // The heading may be empty if its row was deleted.
      column.heading.trim() || undefined,
      this.columnTypes().map((value) => ({
        label: this.columnTypeName(value),
        value,
        checked: value.field === column.field,
      })),
      'Ok',
      { subHeader: 'contactsImport.setColumnText' },
    );
    if (!choice) return;

    this.hasEdits.set(true);
    if (choice.field === DELETE_COLUMN) {
      this.columns.update((columns) => withoutItem(columns, at));
      this.rows.update((rows) => rows.map((row) => ({ ...row, cells: withoutItem(row.cells, at) })));
    } else {
      const { id, heading } = column;
      this.columns.update((columns) => withReplacedItem(columns, at, { id, heading, ...choice }));
    }
    await this.checkValid();
  }

  /** Removes all columns without a known kind of data, because most lists contain more than the club needs here. */
  protected async deleteUnknownColumns(): Promise<void> {
    this.hasEdits.set(true);
    const kept = this.columns().map(({ field }) => !!field);
    this.columns.update((columns) => columns.filter((_, at) => kept[at]));
    this.rows.update((rows) => rows.map((row) => ({ ...row, cells: row.cells.filter((_, at) => kept[at]) })));
    await this.checkValid();
  }

  /** Removes the `removableRows` from the table. They appear again when all other people have been added. */
  protected async leaveOutRows(): Promise<void> {
    this.hasEdits.set(true);
    const { ids, areKnown } = this.removableRows();
    const why = ({ cells }: ImportRow) =>
      areKnown ? 'known' : cells.some(({ valid }) => valid === 'noName') ? 'noName' : 'badEmail';
    const left = this.rows()
      .filter(({ id }) => ids.has(id))
      .map((row) => ({ ...row, refusal: this.language.text(`contactsImport.marks.${why(row)}`) }));
    this.rowsLeftOut.update((rows) => [...rows, ...left]);
    this.rows.update((rows) => rows.filter(({ id }) => !ids.has(id)));
    await this.checkValid(areKnown);
  }

  protected async deleteRow({ id }: ImportRow): Promise<void> {
    this.hasEdits.set(true);
    this.rows.update((rows) => rows.filter((row) => row.id !== id));
    await this.checkValid(true);
  }

  protected async editCell(row: NumberedRow, at: number): Promise<void> {
    const column = this.columns()[at];
    const cell = row.cells[at];
    if (!column || !cell) return;

    const value = await this.alerts.prompt(
      this.columnTypeName(column),
      row.refusal,
      { value: cell.value },
      'Ok',
      {
        subHeader: this.language.text('contactsImport.row', { number: row.number }),
      },
    );
    if (value === undefined || value === cell.value) return;

    this.hasEdits.set(true);
    this.rows.update((rows) =>
      rows.map((one) =>
        one.id === row.id
          ? { ...one, refusal: undefined, cells: withReplacedItem(one.cells, at, { value, valid: '' }) }
          : one,
      ),
    );
    await this.checkValid(true);
  }

  protected describeCell(row: NumberedRow, at: number): string {
    const cell = row.cells[at];
    const column = this.columns()[at];
    const mark = cell?.valid || (row.isKnown && this.isNameColumn(at) && 'known');
    const words = mark && this.language.text(`contactsImport.marks.${mark}`);
    const refusal = at ? '' : row.refusal;
    return [column && this.columnTypeName(column), cell?.value, words, refusal].filter(Boolean).join(', ');
  }

  protected isNameColumn(at: number): boolean {
    return ['fullName', 'lastName'].includes(this.columns()[at]?.field ?? '');
  }

  protected async showNextProblem(): Promise<void> {
    const problems = this.problemRows();
    const next = problems.find(({ id }) => id > this.lastShownProblemId) ?? problems[0];
    if (!next) return;
    this.lastShownProblemId = next.id;
    await this.list.scrollToRow(next.id, { margin: ROW_HEIGHT });
  }

  protected explain(event: Event, what: 'customise' | 'send'): void {
    const heading = `contactsImport.${what}`;
    void this.moreInfo.moreInfo(event, { heading, message: `${heading}Explain` });
  }

  protected async chooseOtherFile(): Promise<void> {
    if (await this.canLeave()) {
      await this.close('otherFile');
    }
  }

  protected override resultOnDismiss() {
    return this.hasImported() ? 'complete' : undefined;
  }

  protected override hasUnsaved(): boolean {
    return this.hasChanges() || this.startImport.running();
  }

  protected readonly hasChanges = () => this.hasEdits() && this.rows().length > 0;

  protected override confirmDiscard(): Promise<boolean> {
    const text = this.hasImported() ? 'contactsImport.leaveRest' : 'contactsImport.leaveText';
    return this.alerts.confirm('contactsImport.leave', text, 'contactsImport.leaveYes');
  }

  /** Checks all cells. `isQuiet` leaves out the message about phone numbers, which the person has already seen. */
  private async checkValid(isQuiet = false): Promise<void> {
    const say = (name: string, type: 'inst' | 'error') =>
      this.errorMessage.set({ message: `contactsImport.checks.${name}`, type });
    this.minimumFieldsReady.set(false);
    const fault = findColumnProblem(this.columns());
    if (fault) return say(fault, fault === 'unset' ? 'inst' : 'error');

    const hasMobiles = this.columns().some(({ field }) => field === 'mobile');
    const readMobile = hasMobiles
      ? await createMobileReader(this.currentUser().mobiles?.[0]?.number, this.currentClub().countryCode)
      : () => undefined;
    const { countryCode } = this.currentClub();
    const rows = checkCells(this.rows(), this.columns(), this.data(), readMobile, countryCode);
    this.rows.set(rows);
    const marks = new Set(rows.flatMap(({ cells }) => cells.map(({ valid }) => valid)));
    if (marks.has('badEmail')) return say('badEmail', 'error');
    if (marks.has('noName')) return say('nameless', 'error');

    if (!isQuiet && (marks.has('badTel') || marks.has('missingTel'))) {
      void this.toasts.presentToast('contactsImport.badMobiles', 'contactsImport.mobiles');
    }
    this.minimumFieldsReady.set(true);
    if (marks.has('badDate')) return say('badDate', 'error');
    // People who import the same list again have to know that this doesn't update existing members. So this message is
    // more important than the next one.
    if (findExistingMemberRowIds(rows, this.columns(), this.currentMembers()).size)
      return say('known', 'inst');
    say(findRepeatedRowIds(rows, this.columns()).size ? 'repeated' : 'done', 'inst');
  }

  private async importRows(contactLabelId: number, clubRoleId: number): Promise<void> {
    // Without a heading row, the first person's data is used as headings. It has to disappear when this person is
    // added.
    const rows = this.rows();
    this.columns.update((columns) =>
      columns.map((column, at) =>
        rows.some(
          ({ id, cells }) => id === Math.max(0, this.headingRow) || cells[at]?.value === column.heading,
        )
          ? { ...column, heading: '' }
          : column,
      ),
    );
    const options = {
      sendsInvite: this.sendImmediately(),
      inactive: this.currentClub().registrationSettings?.newMembersInactive,
    };
    const added = new Set<number>();
    const refusals = new Map<number, string>();
    const nameOf = (row: ImportRow) => {
      const { firstName, lastName } = toNewContact(row, this.columns(), options);
      return fullName({ firstName, lastName });
    };
    const isComplete = await this.progress.runWithProgress(
      'contactsImport.importing',
      this.rows(),
      async (row) => {
        // This prevents all rows from being compared with the members again after each new person.
        this.minimumFieldsReady.set(false);
        // This reason is shown if the person stops the import before the answer arrives.
        refusals.set(row.id, this.language.text('contactsImport.unanswered'));
        let reason = '';
        const person = toNewContact(row, this.columns(), options, this.data());
        const contact = await this.addressBook.inviteUser(person, contactLabelId, clubRoleId, (message) => {
          reason = message;
        });
        refusals.set(row.id, reason);
        if (contact) {
          added.add(row.id);
        }
        await wait(REQUEST_PAUSE_MS);
      },
      { canStop: true },
    );
    if (added.size) {
      this.hasImported.set(true);
    }
    this.hasEdits.set(false);
    for (const row of this.rowsLeftOut()) {
      refusals.set(row.id, row.refusal ?? '');
    }
    const left = [...this.rows().filter(({ id }) => !added.has(id)), ...this.rowsLeftOut()].sort(
      (one, other) => one.id - other.id,
    );
    this.rowsLeftOut.set([]);
    if (isComplete && !left.length) {
      void this.toasts.presentToast('contactsImport.success');
      return this.close('complete');
    }

    this.rows.set(left.map((row) => ({ ...row, refusal: refusals.get(row.id) })));
    this.lastShownProblemId = -1;
    this.minimumFieldsReady.set(!left.some(lacksNameOrEmail));
    const result = this.language.text('contactsImport.result', { added: added.size, left: left.length });
    this.errorMessage.set({ message: result, type: 'inst' });
    const refused = left.filter(({ id }) => refusals.has(id));
    const lines = refused
      .slice(0, MAX_LISTED_NAMES)
      .map((row) => markup`<p><strong>${nameOf(row)}</strong><br>${refusals.get(row.id) ?? ''}</p>`);
    const others = refused.length - lines.length;
    const more = others
      ? markup`<p>${this.language.text('contactsImport.others', { count: others })}</p>`
      : '';
    const way = await this.alerts.ask(
      'contactsImport.finished',
      [...lines, more].reduce<ReturnType<typeof markup>>((all, line) => markup`${all}${line}`, markup``),
      {
        cancel: '',
        correct: 'contactsImport.correct',
        download: 'contactsImport.download',
        ok: 'Ok',
      },
      { subHeader: result, backdropDismiss: false },
    );
    if (way === 'download') {
      await this.downloadRemainingRows();
    }
    if (way === 'ok') {
      await this.close('complete');
    }
  }

  /** Downloads a list of the people who weren't added, with the reasons, so that it can be corrected. */
  private async downloadRemainingRows(): Promise<void> {
    await this.downloads.makeCVS(
      [...this.columns().map((column) => column.heading || this.columnTypeName(column)), ''],
      this.rows().map(({ cells, refusal = '' }) => [...cells.map(({ value }) => value), refusal]),
      'not_imported',
    );
  }
}

const withoutItem = <T>(list: readonly T[], at: number) => list.filter((_, index) => index !== at);
const withReplacedItem = <T>(list: readonly T[], at: number, item: T) =>
  list.map((one, index) => (index === at ? item : one));
