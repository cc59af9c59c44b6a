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
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ProgressService } from '@app/shared/data/progress.service';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { VirtualList } from '@app/shared/virtual-list';
import { clubMembershipOf } from '@common/members';
import { wait } from '@common/wait';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import {
  clubDataWithNumber,
  createMembershipRows,
  createPlayerRows,
  findInvalidNumber,
  matchNames,
  type MatchRow,
  membersToMatch,
  type PlayCricketPlayer,
  sortByAttentionFirst,
  storedNumberOf,
} from '../data/member-matching';
import { matchMemberPicker } from '../members-center.screens';

const REQUEST_PAUSE_MS = 300;
const ROW_HEIGHT = 49;
const HEADER_HEIGHT = 41;

/** Matches a list of numbers with the club's members, and saves the numbers there. */
@Component({
  selector: 'app-pc-user-import',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './pc-user-import.page.html',
  styleUrl: './pc-user-import.page.css',
})
export class PcUserImportComponent extends FormScreen<boolean> implements OnInit {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);

  /** The members whom the person can edit. */
  readonly members = input.required<readonly Contact[]>();
  /** The rows of a spreadsheet, or the players from Play-Cricket. */
  readonly playerData = input.required<string[][] | PlayCricketPlayer[]>();
  readonly forMemNum = input(false);
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<ContactLabel[]>();

  protected readonly rows = signal<MatchRow[] | undefined>(undefined);
  protected readonly searchText = signal('');
  /** False after a number was saved or removed. The button then closes the page. */
  protected readonly saveDisabled = signal(true);
  private readonly freeMembers = signal<Contact[]>([]);

  /** True if the person has chosen a member for a name. */
  protected readonly hasChanges = signal(false);

  protected readonly hasExpiry = computed(() => !!this.rows()?.some(({ expiry }) => expiry));
  protected readonly counts = computed(() => {
    const rows = this.rows() ?? [];
    const pcMatched = rows.filter(({ alreadyMatched }) => alreadyMatched).length;
    const matched = rows.filter(({ member }) => member).length;
    return { pcMatched, nameMatched: matched - pcMatched, unmatched: rows.length - matched };
  });
  private readonly rowsToSave = computed(() =>
    (this.rows() ?? []).filter(
      ({ member, alreadyMatched, isRenewed }) => !!member && (!alreadyMatched || isRenewed),
    ),
  );
  protected readonly canSave = computed(() => this.rowsToSave().length > 0 || !this.saveDisabled());
  private readonly foundRows = computed(() => {
    const wanted = normaliseForSearch(this.searchText().trim());
    const rows = this.rows() ?? [];
    if (!wanted) return rows;
    return rows.filter(({ name, member }) =>
      [name, member ? this.teamsOf(member) : ''].some((text) => normaliseForSearch(text).includes(wanted)),
    );
  });
  private readonly teams = computed(() =>
    this.contactUtils.createTeamsFormatter(this.contactLabels(), this.currentClub().addressBookId),
  );

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  protected readonly list = new VirtualList<MatchRow>({
    rows: this.foundRows,
    key: ({ id }) => id,
    estimatedHeight: () => ROW_HEIGHT,
    scroller: this.scroller,
    body: this.body,
    coveredHeight: () => HEADER_HEIGHT,
  });

  protected readonly save = new Task(async () => {
    this.searchText.set('');
    const changed = this.rowsToSave();
    if (!changed.length) return this.close(true);

    const question = this.language.text('memberMatching.saveText', { count: changed.length });
    if (!(await this.alerts.confirm('memberMatching.saveTitle', question, 'Yes', 'No'))) return;

    const saved = new Set<number>();
    const isComplete = await this.progress.runWithProgress(
      'memberMatching.saving',
      changed,
      async (row) => {
        if (row.member && (await this.saveNumber(row.member, row))) {
          saved.add(row.id);
        }
        await wait(REQUEST_PAUSE_MS);
      },
      { canStop: true },
    );
    if (isComplete && saved.size === changed.length) return this.close(true);

    this.rows.update((rows) =>
      rows
        ?.map((row) => (saved.has(row.id) ? { ...row, alreadyMatched: true, isRenewed: false } : row))
        .sort(sortByAttentionFirst),
    );
    if (saved.size) {
      this.saveDisabled.set(false);
    }
    const left = changed.filter(({ id }) => !saved.has(id)).map(({ name }) => name);
    void this.toasts.presentToastWithOptions(left.join(', '), 'memberMatching.notSaved');
  });

  ngOnInit(): void {
    const data = this.playerData();
    const sheet = this.forMemNum() ? (data as string[][]) : [];
    const fault = findInvalidNumber(sheet);
    if (fault) return void this.showInvalidNumber(fault);

    const candidates = membersToMatch(this.members(), this.contactLabels(), this.forMemNum());
    const rows = this.forMemNum()
      ? createMembershipRows(sheet)
      : createPlayerRows(data as PlayCricketPlayer[]);
    const matched = matchNames(rows, candidates, this.forMemNum());
    const taken = new Set(matched.map(({ member }) => member));
    this.freeMembers.set(candidates.filter((member) => !taken.has(member)));
    this.rows.set(matched);
  }

  protected matchStatus({ member, alreadyMatched, isRenewed }: MatchRow) {
    if (!member) return { look: 'no', icon: 'close', says: 'nobody' };
    if (isRenewed) return { look: 'maybe', icon: 'refresh', says: 'renewed' };
    return alreadyMatched
      ? { look: 'yes', icon: 'checkmark', says: 'hasIt' }
      : { look: 'maybe', icon: 'help', says: 'sameName' };
  }

  protected teamsOf(member: Contact): string {
    return this.teams()(member);
  }

  protected async unmatch(row: MatchRow): Promise<void> {
    const { member } = row;
    if (!member) return;

    const kind = this.forMemNum() ? 'hasNumber' : 'hasPcId';
    const question = `memberMatching.${row.alreadyMatched ? kind : 'removeByName'}`;
    if (!(await this.alerts.confirm('memberMatching.removeTitle', question, 'Yes', 'No'))) return;

    let free: Contact | undefined = member;
    if (row.alreadyMatched) {
      free = await this.saveNumber(member);
      if (!free) return;
      this.saveDisabled.set(false);
    }
    this.freeMembers.update((candidates) => [...candidates, free]);
    this.updateRow({ ...row, member: undefined, alreadyMatched: undefined, isRenewed: undefined });
  }

  protected async allMemberList(row: MatchRow): Promise<void> {
    const member = await this.modals.open(
      matchMemberPicker,
      {
        listMembers: this.contactUtils.sortContacts(this.freeMembers()),
        matched: row,
        teams: this.forMemNum() ? () => '' : this.teams(),
      },
      { cssClass: 'fullHeight480' },
    );
    if (!member) return;
    this.freeMembers.update((candidates) => candidates.filter((one) => one !== member));
    this.hasChanges.set(true);
    this.updateRow({ ...row, member });
  }

  /** The member's old number or expiry date, which will be replaced. */
  protected replacedValue({ member, number, alreadyMatched, isRenewed }: MatchRow): string {
    const known = member && storedNumberOf(member, this.forMemNum());
    if (isRenewed) return clubMembershipOf(member?.address).expiry ?? '';
    return !alreadyMatched && known && known !== number ? known : '';
  }

  protected override resultOnDismiss(): boolean {
    return !this.saveDisabled();
  }

  private updateRow(changed: MatchRow): void {
    this.rows.update((rows) => rows?.map((row) => (row.id === changed.id ? changed : row)));
  }

  /**
   * Saves the number of a member, or removes it if there is no row. Returns the updated member, or undefined if this
   * fails.
   */
  private async saveNumber(known: Contact, row?: MatchRow): Promise<Contact | undefined> {
    // The same field also contains payment settings, which may have changed since the list was loaded.
    const member = await toastOnError(this.toasts, this.addressBook.requestContact(known.userAccountId));
    if (!member) return undefined;

    const { address, userAccountId } = member;
    const clubData = clubDataWithNumber(address.clubData, this.forMemNum(), row);
    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { clubData } },
    });
    return saved ? { ...member, address: { ...address, clubData } } : undefined;
  }

  private async showInvalidNumber({ line, value }: { line: number; value: string }): Promise<void> {
    const text = (key: string) => this.language.text(`memberMatching.invalid.${key}`, { line });
    await this.alerts.showMessage(
      'memberMatching.invalid.title',
      markup`${text('found')} <strong>${text('line')}</strong>. ${text('value')} <strong>${value}</strong> ${text('why')}`,
      'Ok',
      { backdropDismiss: false },
    );
    await this.close(false);
  }
}
