/*
 * Pairs imported rows with club members, lets the person correct the pairs, and writes the numbers
 * to the members' address records. ngOnInit fills the rows, and the counts, the search result and
 * the rows to save are all derived from that one signal. Separating a row returns its member to
 * freeMembers, and choosing a member takes one from there. Saving sends only new or renewed pairs,
 * one by one, and keeps the page open if some are left. A cleared saveDisabled also records that
 * the server was changed, which becomes the result when the page is dismissed.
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

/**
 * Waited after each row, whether or not it was saved. For 100 rows this adds 30 seconds.
 */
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
  /**
   * Decides how playerData is read: as rows of text if true, as Play-Cricket players if false. The
   * casts in ngOnInit rely on the caller setting both to match.
   */
  readonly forMemNum = input(false);
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<ContactLabel[]>();

  /**
   * Undefined until the names are matched, and it stays so if the sheet has an invalid number.
   */
  protected readonly rows = signal<MatchRow[] | undefined>(undefined);
  protected readonly searchText = signal('');
  /** False after a number was saved or removed. The button then closes the page. */
  protected readonly saveDisabled = signal(true);
  /**
   * Members who belong to no row. The picker offers only these, so a member who already has a row
   * can't be chosen for a second one.
   */
  private readonly freeMembers = signal<Contact[]>([]);

  /** True if the person has chosen a member for a name. */
  protected readonly hasChanges = signal(false);

  protected readonly hasExpiry = computed(() => !!this.rows()?.some(({ expiry }) => expiry));
  /** How many rows belong to a member, by how this member was found. */
  protected readonly counts = computed(() => {
    // With 10 rows, of which 6 have a member and 2 of those are already matched, this gives 2
    // matched by number, 4 by name and 4 unmatched. The subtraction needs every already matched
    // row to have a member, so unmatch clears both together.
    const rows = this.rows() ?? [];
    const matchedCount = rows.filter(({ member }) => member).length;
    const pcMatched = rows.filter(({ alreadyMatched }) => alreadyMatched).length;
    return { pcMatched, nameMatched: matchedCount - pcMatched, unmatched: rows.length - matchedCount };
  });
  private readonly rowsToSave = computed(() => {
    const rows = this.rows() ?? [];
    return rows.filter(({ member, alreadyMatched, isRenewed }) => {
      // A renewed row already has its number on the server but still needs a request for the new
      // expiry date.
      const isNew = !alreadyMatched || isRenewed;
      return !!member && isNew;
    });
  });
  /**
   * After a number was removed there may be nothing left to save, but the button must still work
   * to close the page.
   */
  protected readonly canSave = computed(() => this.rowsToSave().length > 0 || !this.saveDisabled());
  private readonly foundRows = computed(() => {
    const searchText = normaliseForSearch(this.searchText().trim());
    const rows = this.rows() ?? [];
    if (!searchText) return rows;

    return rows.filter(({ name, member }) => {
      // A row is also found by the teams of its member, not only by the imported name.
      const rowTexts = [name, member ? this.teamsOf(member) : ''];
      return rowTexts.some((text) => normaliseForSearch(text).includes(searchText));
    });
  });
  /**
   * The formatter is built once and reused for all rows until the labels or the club change.
   */
  private readonly teams = computed(() =>
    this.contactUtils.createTeamsFormatter(this.contactLabels(), this.currentClub().addressBookId),
  );

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly body = viewChild<ElementRef<HTMLElement>>('body');
  /**
   * Draws from foundRows, so a search also shortens the scroll area. The id as key lets a row keep
   * its identity when updateRow replaces its object.
   */
  protected readonly list = new VirtualList<MatchRow>({
    rows: this.foundRows,
    key: ({ id }) => id,
    estimatedHeight: () => ROW_HEIGHT,
    scroller: this.scroller,
    body: this.body,
    coveredHeight: () => HEADER_HEIGHT,
  });

  protected readonly save = new Task(async () => {
    // rowsToSave ignores the search, so the field is cleared to show every row that the question
    // is about.
    this.searchText.set('');
    const changedRows = this.rowsToSave();
    // Happens when the only changes were removals, which unmatch has already sent to the server.
    if (!changedRows.length) {
      await this.close(true);
      return;
    }

    const question = this.language.text('memberMatching.saveText', { count: changedRows.length });
    const isSure = await this.alerts.confirm('memberMatching.saveTitle', question, 'Yes', 'No');
    if (!isSure) return;

    const savedIds = await this.saveRows(changedRows);
    // Rows that were not reached because the person stopped the progress are missing from the set
    // too, so they count as unsaved. With 5 rows and 4 ids, the page stays open.
    if (savedIds.size === changedRows.length) {
      await this.close(true);
    } else {
      this.showUnsavedRows(changedRows, savedIds);
    }
  });

  /** Saves the numbers one after another. Returns the ids of the rows for which this was successful. */
  private async saveRows(rows: readonly MatchRow[]): Promise<Set<number>> {
    const savedIds = new Set<number>();
    await this.progress.runWithProgress(
      'memberMatching.saving',
      rows,
      async (row) => {
        // A failed save gives undefined, which only leaves the id out of the set. The loop goes on
        // with the next row.
        const savedMember = row.member && (await this.saveNumber(row.member, row));
        if (savedMember) {
          savedIds.add(row.id);
        }
        await wait(REQUEST_PAUSE_MS);
      },
      { canStop: true },
    );
    return savedIds;
  }

  /** Saves the number from a row for a member. Returns the updated member, or undefined if this fails. */
  private saveNumber(member: Contact, row: MatchRow): Promise<Contact | undefined> {
    return this.updateNumber(member, row);
  }

  private showUnsavedRows(changedRows: readonly MatchRow[], savedIds: ReadonlySet<number>): void {
    // Saved rows get the flags of a finished match, so rowsToSave drops them and the next attempt
    // sends only the rest.
    const rows = (this.rows() ?? []).map((row) =>
      savedIds.has(row.id) ? { ...row, alreadyMatched: true, isRenewed: false } : row,
    );
    // sort changes its array in place. That is fine here because map has just created a new one,
    // not the array held by the signal.
    this.rows.set(rows.sort(sortByAttentionFirst));
    // Even a partial success has changed the server, so dismissing the page must now report true.
    if (savedIds.size) {
      this.saveDisabled.set(false);
    }
    const unsavedNames = changedRows.filter(({ id }) => !savedIds.has(id)).map(({ name }) => name);
    void this.toasts.presentToastWithOptions(unsavedNames.join(', '), 'memberMatching.notSaved');
  }

  ngOnInit(): void {
    const forMembershipNumbers = this.forMemNum();
    let importedRows: MatchRow[];
    if (forMembershipNumbers) {
      const sheet = this.playerData() as string[][];
      const invalidNumber = findInvalidNumber(sheet);
      // One invalid number stops the whole import before any matching. The message is shown and
      // the page then closes with false.
      if (invalidNumber) {
        void this.showInvalidNumber(invalidNumber);
        return;
      }
      importedRows = createMembershipRows(sheet);
    } else {
      importedRows = createPlayerRows(this.playerData() as PlayCricketPlayer[]);
    }

    const members = membersToMatch(this.members(), this.contactLabels(), forMembershipNumbers);
    const matchedRows = matchNames(importedRows, members, forMembershipNumbers);
    // The set compares objects, not ids, so matchNames has to return the same contact objects that
    // it was given. Rows without a member add undefined to the set, which matches no contact.
    const matchedMembers = new Set(matchedRows.map(({ member }) => member));
    this.freeMembers.set(members.filter((member) => !matchedMembers.has(member)));
    this.rows.set(matchedRows);
  }

  /** How the table shows whether a row belongs to a member: a CSS class, an icon and the key of its explanation. */
  protected matchStatus({ member, alreadyMatched, isRenewed }: MatchRow) {
    if (!member) return { cssClass: 'no', icon: 'close', textKey: 'nobody' };
    // Tested before alreadyMatched, because a row with both flags still has to be saved and must
    // not look finished.
    if (isRenewed) return { cssClass: 'maybe', icon: 'refresh', textKey: 'renewed' };
    if (alreadyMatched) return { cssClass: 'yes', icon: 'checkmark', textKey: 'hasIt' };
    return { cssClass: 'maybe', icon: 'help', textKey: 'sameName' };
  }

  protected teamsOf(member: Contact): string {
    return this.teams()(member);
  }

  /** Separates a member from a row. If the member already has the number, it is also removed from their profile. */
  protected async unmatch(row: MatchRow): Promise<void> {
    if (!row.member) return;

    // A pair found by name exists only on this page, so separating it needs no request. Only an
    // already matched row has a number to remove, and its question says so.
    let questionKey = 'memberMatching.removeByName';
    if (row.alreadyMatched) {
      questionKey = this.forMemNum() ? 'memberMatching.hasNumber' : 'memberMatching.hasPcId';
    }
    const isSure = await this.alerts.confirm('memberMatching.removeTitle', questionKey, 'Yes', 'No');
    if (!isSure) return;

    let freeMember = row.member;
    if (row.alreadyMatched) {
      const changedMember = await this.removeNumber(row.member);
      // If the removal fails, the row and the free members stay as they were, in line with the
      // server.
      if (!changedMember) return;
      // The updated contact goes back to the free members, so the picker doesn't offer a copy that
      // still carries the removed number.
      freeMember = changedMember;
      this.saveDisabled.set(false);
    }
    this.freeMembers.update((members) => [...members, freeMember]);
    // The flags go together with the member. Without this, a member chosen later would seem
    // already matched and would not be saved.
    this.updateRow({ ...row, member: undefined, alreadyMatched: undefined, isRenewed: undefined });
  }

  /** Lets the person choose the member to whom a row belongs. */
  protected async allMemberList(row: MatchRow): Promise<void> {
    // The picker takes a formatter in both cases, so for membership numbers it gets one that
    // returns no text.
    const showNoTeams = () => '';
    const inputs = {
      listMembers: this.contactUtils.sortContacts(this.freeMembers()),
      matched: row,
      teams: this.forMemNum() ? showNoTeams : this.teams(),
    };
    const selectedMember = await this.modals.open(matchMemberPicker, inputs, { cssClass: 'fullHeight480' });
    if (!selectedMember) return;

    // Compared by identity, so the picker must return one of the objects from listMembers.
    this.freeMembers.update((members) => members.filter((member) => member !== selectedMember));
    this.hasChanges.set(true);
    // Nothing is sent yet. The row now has a member without alreadyMatched, so rowsToSave picks it
    // up.
    this.updateRow({ ...row, member: selectedMember });
  }

  /** The member's old number or expiry date, which will be replaced. */
  protected previousValueOf({ member, number, alreadyMatched, isRenewed }: MatchRow): string {
    if (!member) return '';

    const changesOnlyExpiryDate = isRenewed;
    // The number itself stays the same for a renewed row, so the old expiry date is what gets
    // replaced.
    if (changesOnlyExpiryDate) return clubMembershipOf(member.address).expiry ?? '';

    const storedNumber = storedNumberOf(member, this.forMemNum());
    // If A12 is stored and the row has A17, the result is A12. If both are A17, nothing is
    // replaced and the result is empty.
    const isReplaced = !alreadyMatched && storedNumber !== number;
    return isReplaced ? storedNumber : '';
  }

  /**
   * Tells the opener about numbers that were already saved or removed, even if the person leaves
   * without the button.
   */
  protected override resultOnDismiss(): boolean {
    return !this.saveDisabled();
  }

  private updateRow(changedRow: MatchRow): void {
    // Only the row with the same id gets a new object. Rows that aren't loaded stay undefined.
    this.rows.update((rows) => rows?.map((row) => (row.id === changedRow.id ? changedRow : row)));
  }

  /** Removes a member's number. Returns the updated member, or undefined if this fails. */
  private removeNumber(member: Contact): Promise<Contact | undefined> {
    return this.updateNumber(member);
  }

  /**
   * Serves both saving and removing: without a row, clubDataWithNumber gets no number to write.
   */
  private async updateNumber(listedMember: Contact, row?: MatchRow): Promise<Contact | undefined> {
    // The same field also contains payment settings, which may have changed since the list was loaded.
    const request = this.addressBook.requestContact(listedMember.userAccountId);
    const member = await toastOnError(this.toasts, request);
    if (!member) return undefined;

    const { address, userAccountId } = member;
    const clubData = clubDataWithNumber(address.clubData, this.forMemNum(), row);
    const savedMembers = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { address: { clubData } },
    });
    if (!savedMembers) return undefined;
    // Built from the contact just loaded and the club data just sent, not from the server's
    // answer.
    return { ...member, address: { ...address, clubData } };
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
