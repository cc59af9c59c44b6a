import { Component, computed, inject, input, type OnDestroy, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { SpreadsheetsService, spreadsheetTypes } from '@app/shared/data/files/spreadsheets.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { fullName, isDeletedMember, isLive } from '@common/members';
import type { BrivelSettings, Contact, ProfileFieldsUpdate } from '@common/wire/contacts';
import type { TextareaCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, map, merge, timer } from 'rxjs';
import {
  findMembersOnList,
  type NamesRow,
  replacePanels,
  sortByAttentionFirst,
} from '../data/registration-list';

/** The members of a large club take some time to load. */
const MEMBERS_TIMEOUT_MS = 40_000;
const ROWS_PER_PAGE = 80;

/** A member with the details from the governing body's list that are stored for them. */
type MemberToMark = Pick<Required<NamesRow>, 'member' | 'panels' | 'memNum'>;

/**
 * Marks members as registered with a governing body for the season, using its list. Closes with true if any members
 * were changed.
 */
@Component({
  selector: 'app-ngb-upload',
  imports: [ionic, ModalHeadComponent, DndDirective, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './ngb-upload.page.html',
  styleUrl: './ngb-upload.page.css',
})
export class NgbUploadComponent extends ModalScreen<boolean> implements OnDestroy {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly centre = inject(PaymentCenterService);
  private readonly camera = inject(CameraService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly progress = inject(ProgressService);
  private readonly spreadsheets = inject(SpreadsheetsService);
  private readonly toasts = inject(ToastService);

  /** True if the list is from a governing body other than England Hockey. */
  readonly notEH = input(false);

  protected readonly currentSegment = signal<'upload' | 'paste'>('upload');
  /** Says what is being done until the search for the names is finished. */
  private readonly progressText = signal('');
  protected readonly namesList = signal<NamesRow[]>([]);
  /** The names of the members whom the server refused to change. */
  private readonly refusedNames = signal<string[]>([]);
  protected readonly limit = signal(ROWS_PER_PAGE);
  private readonly abMembers = toSignal(this.addressBook.viewAddressBook);
  private listToUpdate: number[] = [];
  private didUpdate = false;

  /** The people on the list who are members. */
  private readonly matchedRows = computed(() => this.namesList().filter(({ match }) => match));
  /** The members on the list who aren't marked yet. */
  private readonly unmarkedRows = computed(() =>
    this.matchedRows().filter(({ ehParticipation }) => !ehParticipation),
  );
  private readonly unmatchedRows = computed(() => this.namesList().filter(({ match }) => match === false));
  /** Whether the people on the list were searched for among the members. */
  protected readonly isDone = computed(() => this.namesList().some(({ match }) => match !== undefined));
  /** Says how many members were found, or what is being done. May contain markup. */
  protected readonly status = computed(() => {
    if (!this.isDone()) return this.progressText();

    return this.text('summary', {
      names: this.namesList().length,
      matched: this.matchedRows().length,
      fresh: this.unmarkedRows().length,
    });
  });
  protected readonly failures = computed(() => this.refusedNames().join(', '));
  /** The texts of the buttons. A button without a text isn't shown. */
  protected readonly actions = computed(() => {
    const unmarkedCount = this.unmarkedRows().length;
    const matchedCount = this.matchedRows().length;
    const unmatchedCount = this.unmatchedRows().length;
    const matchText = this.notEH() ? 'matchNumbers' : 'matchPanels';
    const isOnlyUpdate = !unmarkedCount && matchedCount > 0;
    return {
      update: unmarkedCount ? this.text('update', { count: unmarkedCount }) : '',
      match: isOnlyUpdate ? this.text(matchText, { count: matchedCount }) : '',
      download: unmatchedCount ? this.text('unmatched', { count: unmatchedCount }) : '',
    };
  });

  protected readonly loadCSVFile = new Task(async (file: File | undefined) => {
    if (!file) return;

    this.progressText.set(this.text('finding'));
    const sheets = await this.spreadsheets.readSheets(file);
    const firstSheet = sheets?.[0];
    if (firstSheet) {
      await this.validateNames(firstSheet.rows);
    } else {
      this.progressText.set('');
    }
  });

  /** Marks the members on the list. Without `onlyUnmarked`, it also updates those who are already marked. */
  protected readonly update = new Task(async (onlyUnmarked: boolean) => {
    const rows = onlyUnmarked ? this.unmarkedRows() : this.matchedRows();
    const members = rows.flatMap(({ member, panels, memNum }) =>
      member ? [{ member, panels, memNum }] : [],
    );
    await this.saveMembers(members);
  });

  ngOnDestroy(): void {
    if (this.didUpdate) {
      this.centre.clearMembers();
    }
  }

  protected override resultOnDismiss(): boolean {
    return this.didUpdate;
  }

  protected async chooseFile(): Promise<void> {
    const [file] = await this.camera.chooseFiles({ accept: spreadsheetTypes });
    await this.loadCSVFile.run(file);
  }

  protected segmentChanged(value: unknown): void {
    this.currentSegment.set(value === 'paste' ? 'paste' : 'upload');
  }

  /** Reads names that are pasted from a spreadsheet. Typed text is ignored. */
  protected async onInput({ detail }: TextareaCustomEvent): Promise<void> {
    const inputEvent = detail.event as InputEvent | undefined;
    if (inputEvent?.inputType !== 'insertFromPaste') return;

    const lines = (detail.value ?? '').split('\n');
    const rows = lines.map(readPastedName).filter(([firstName, lastName]) => {
      const isHeading = firstName === 'First Name' && lastName === 'Last Name';
      return !!firstName && !isHeading;
    });
    if (rows.length) {
      await this.validateNames([['First Name', 'Last Name'], ...rows]);
    }
  }

  protected async instructions(event: Event): Promise<void> {
    await this.moreInfo.moreInfo(event, {
      heading: this.text('how.heading'),
      message: this.text('how.message'),
    });
  }

  /** Downloads the people on the list who aren't members. */
  protected async download(): Promise<void> {
    const titles = ['first', 'last', 'teams'].map((column) => this.text(`columns.${column}`));
    const rows = this.unmatchedRows().map(({ first, last, teams }) => [first, last, teams]);
    await this.downloads.makeCVS(titles, rows, 'notMatched');
  }

  /** Removes all marks before a new season. */
  protected async clearValues(): Promise<void> {
    const body = this.notEH() ? 'NGB' : 'EH';
    const explanation = markup`<p>${this.text('clear.text', { body })}</p><p>${this.text('clear.final')}</p>`;
    const confirmButton = this.text('clear.yes');
    const isConfirmed = await this.alerts.confirm(this.text('clear.title'), explanation, confirmButton);
    if (!isConfirmed) return;

    const allMembers = await this.loader.withLoader(() => this.loadMembers(), MEMBERS_TIMEOUT_MS, {
      message: 'loading',
    });
    if (!allMembers) {
      await this.toasts.presentToast('manageClub.ngb.noMembers');
      return;
    }

    const members = allMembers.filter((member) => this.canMark(member));
    const question = this.text('clear.again', { count: members.length });
    const warning = markup`<p>${this.text('clear.final')}</p>`;
    const isConfirmedAgain = await this.alerts.confirm(question, warning, confirmButton);
    if (!isConfirmedAgain) return;

    const membersToClear = members.map((member) => ({ member, panels: '', memNum: '' }));
    await this.saveMembers(membersToClear, { isClearing: true });
  }

  /** Searches for the people of a list among the club's members. */
  private async validateNames(rows: readonly string[][]): Promise<void> {
    this.refusedNames.set([]);
    this.progressText.set(this.text('found', { count: rows.length }));
    const members = await this.loadMembers();
    if (!members) {
      this.progressText.set('');
      await this.toasts.presentToast('manageClub.ngb.noMembers');
      return;
    }

    this.limit.set(ROWS_PER_PAGE);
    this.namesList.set(findMembersOnList(rows, members, (member) => this.isMarked(member)));
    const isListEmpty = !this.namesList().length;
    if (isListEmpty) {
      this.progressText.set('');
      await this.toasts.presentToast('manageClub.ngb.noNames');
    }
  }

  /** Whether the person may mark this member. Managers of a section can only mark its members. */
  private canMark({ addressLabels }: Contact): boolean {
    const user = this.account.getCurrentUser();
    const teamIds = addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId);
    return this.labels.isContactLabelManager(user.addressLabels, teamIds, user);
  }

  private isMarked({ brivelSettings }: Contact): boolean {
    const mark = this.notEH() ? brivelSettings?.ngbRegistration : brivelSettings?.ehParticipation;
    return !!mark;
  }

  /** Returns undefined if the members can't be loaded in time. */
  private loadMembers(): Promise<Contact[] | undefined> {
    const currentMembers = this.centre.getMembers().pipe(
      filter((members) => members !== undefined),
      // Leave out former members: they can't be marked, and may have the same name as a current member.
      map((members) => members.filter((member) => !isDeletedMember(member))),
    );
    const timeout = timer(MEMBERS_TIMEOUT_MS).pipe(map(() => undefined));
    return firstValueFrom(merge(currentMembers, timeout));
  }

  /** Saves the members one after another. Those whom the server refuses are listed, and stay as they were. */
  private async saveMembers(members: readonly MemberToMark[], { isClearing = false } = {}): Promise<void> {
    if (!members.length) return;

    this.didUpdate = true;
    this.listToUpdate = [];
    this.refusedNames.set([]);
    await this.progress.runWithProgress('manageClub.ngb.saving', members, (memberToMark) =>
      this.markMember(memberToMark, isClearing),
    );
    await this.addressBook.getMissingContactList(this.listToUpdate);
    this.namesList.update(sortByAttentionFirst);
    if (isClearing && !this.refusedNames().length) {
      void this.toasts.presentToast('manageClub.ngb.cleared');
    }
  }

  /** Saves a member, and updates their row in the list. */
  private async markMember(memberToMark: MemberToMark, isClearing: boolean): Promise<void> {
    const { member } = memberToMark;
    const { userAccountId } = member;
    const isSaved = await this.saveMember(memberToMark, isClearing);
    if (!isSaved) {
      this.refusedNames.update((names) => [...names, fullName(member)]);
      return;
    }

    const isInAddressBook = this.abMembers()?.some((contact) => contact.userAccountId === userAccountId);
    if (isInAddressBook) {
      this.listToUpdate.push(userAccountId);
    }
    this.namesList.update((rows) =>
      rows.map((row) => {
        const isThisMember = row.member?.userAccountId === userAccountId;
        return isThisMember ? { ...row, ehParticipation: !isClearing } : row;
      }),
    );
  }

  /** Loads the member again and changes only the marks, because the member may have changed their own settings. */
  private async saveMember(
    { member: { userAccountId }, panels, memNum }: MemberToMark,
    isClearing: boolean,
  ): Promise<boolean> {
    const member = await this.addressBook.reloadContact(userAccountId);
    if (!member) return false;

    const brivelSettings = { ...member.brivelSettings, ...this.createMarks(memNum, isClearing) };
    const { addressId, addressBookId, notes = '' } = member.address;
    const mustChangePanels = isClearing || (!this.notEH() && !!panels);
    const newNotes = mustChangePanels ? replacePanels(notes, panels) : notes;
    const updateFields: ProfileFieldsUpdate['updateFields'] = { brivelSettings };
    if (newNotes !== notes) {
      updateFields.address = { notes: newNotes };
    }
    const saved = await this.addressBook.updateProfileFields({
      addressId,
      addressBookId,
      targetUserAccountId: member.userAccountId,
      updateFields,
    });
    const user = this.account.getCurrentUser();
    const isOwnProfile = Number(user.userAccountId) === Number(member.userAccountId);
    if (saved && isOwnProfile) {
      this.account.updateContactIsMe({ ...user, brivelSettings });
    }
    return !!saved;
  }

  /** The settings that mark a member for the season, or that remove the mark. */
  private createMarks(membershipNumber: string, isClearing: boolean): BrivelSettings {
    if (!this.notEH()) return { ehParticipation: !isClearing };

    const marks: BrivelSettings = { ngbRegistration: !isClearing };
    // A list without numbers must not delete the existing ones.
    if (membershipNumber || isClearing) {
      marks.ngbMembershipId = membershipNumber || null;
    }
    return marks;
  }

  private text(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`manageClub.ngb.${key}`, values);
  }
}

/** Reads the first two cells of a line: the first and the last name. */
function readPastedName(line: string): string[] {
  const cells = line.split('\t').slice(0, 2);
  return cells.map((cell) => cell.trim());
}
