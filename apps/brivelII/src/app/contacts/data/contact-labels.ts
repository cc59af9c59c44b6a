import { inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/quietly';
import { isWorthReporting } from '@app/session/data/request-error';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { PushToSheetService } from '@app/shared/data/push-to-sheet.service';
import { firstDefinedValue } from '@common/loadable';
import { isInCurrentSeason, labelsById } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { Request } from '@common/wire/wire';
import { debounceTime, distinctUntilChanged, filter, map, type Observable, Subject } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { buildLabelTree, flatten, idsAcrossSeasons } from './label-tree';

/** The club's labels: its teams, groups and sections. Loads and changes them, and builds their tree. */
export abstract class ContactLabels {
  protected readonly wss = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly account = inject(UserAccountService);
  protected readonly clubs = inject(ClubService);
  protected readonly addressBook = inject(AddressBookService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly labels = inject(StoredLabelsService);
  private readonly alerts = inject(AlertsService);
  private readonly sheets = inject(PushToSheetService);

  private readonly wanted = new Subject<void>();
  private readonly basics = inject(ClubBasicsService);
  private current?: { all: ContactLabel[]; labels: ContactLabel[] };
  private readonly trees = new WeakMap<readonly ContactLabel[], Map<boolean, ContactLabel[]>>();

  /** The labels of all seasons, including deleted ones, or undefined until they are known. */
  readonly allContactLabels: Observable<ContactLabel[] | undefined> = this.labels.labels;
  /** The labels of the current season, including deleted ones, or undefined until they are known. */
  readonly currentContactLabels: Observable<ContactLabel[] | undefined> = this.labels.labels.pipe(
    map((all) => all && this.currentOf(all)),
    distinctUntilChanged(),
  );

  constructor() {
    this.store.clubIsLoaded.pipe(filter(Boolean)).subscribe(() => runInBackground(this.load(), 'The labels'));
    this.basics.retry.subscribe(() => {
      if (!this.labels.currentLabels) {
        runInBackground(this.fetch(), 'The labels');
      }
    });
    this.wanted.pipe(debounceTime(500)).subscribe(() => runInBackground(this.fetch(), 'The labels'));
    this.addressBook.updatedClub.pipe(filter(Boolean)).subscribe(({ lastEditedTimestamp }) =>
      runInBackground(
        this.isStale(lastEditedTimestamp).then(async (stale) => {
          if (stale) {
            await this.fetch();
          }
        }),
        'The labels',
      ),
    );
  }

  /** All labels that have been loaded so far. */
  protected get known(): ContactLabel[] {
    return this.labels.currentLabels ?? [];
  }

  /** Loads the labels from the server. Several calls in a row send only one request. */
  getLatestContactLabels(): void {
    this.wanted.next();
  }

  mergeContactLabels(labels: ContactLabel[]): Promise<ContactLabel[]> {
    return this.labels.merge(labels);
  }

  async allContactLabelsAsMap(): Promise<Map<number, ContactLabel>> {
    const labels = await firstDefinedValue(this.allContactLabels);
    if (!labels.length) throw new Error('The club has no teams or groups');
    return labelsById(labels);
  }

  /** The labels of a season. The id of the current season is 0. */
  getSeasonContactLabelsById(clubSeasonId: number): ContactLabel[] {
    const all = this.known;
    if (!clubSeasonId) return this.currentOf(all);
    return all.filter(({ archiveSeasonId }) => archiveSeasonId === clubSeasonId);
  }

  /** The tree of the current season, without deleted labels. */
  getLabelTree(): ContactLabel[] {
    return this.setupLabelTree(false);
  }

  setupLabelTree(includeDeleted: boolean, labels = this.getSeasonContactLabelsById(0)): ContactLabel[] {
    const known = this.trees.get(labels) ?? new Map<boolean, ContactLabel[]>();
    this.trees.set(labels, known);
    const built = known.get(includeDeleted);
    if (built) return built;

    const { roots, sound } = buildLabelTree(labels, includeDeleted);
    known.set(includeDeleted, roots);
    if (!sound) {
      this.reportStructure();
    }
    return roots;
  }

  /** The tree as a list: each label is followed by those below it. */
  flattenLabelTree(rebuild = false, includeDeleted = false, labels?: ContactLabel[]): ContactLabel[] {
    if (rebuild && labels) {
      this.trees.delete(labels);
    }
    return flatten(this.setupLabelTree(includeDeleted, labels));
  }

  /** All labels below this one. */
  findSubLabels(contactLabelId: number): ContactLabel[] {
    const label = this.flattenLabelTree().find((node) => node.contactLabelId === contactLabelId);
    return flatten(label?.childLabels ?? []);
  }

  /** The ids of the same label in later seasons, its own id, and those in earlier seasons. */
  allSeasonMatchingContactLabelsIds(contactLabelId: number | undefined, currentOnly = false): number[] {
    return contactLabelId ? idsAcrossSeasons(contactLabelId, this.known, currentOnly) : [];
  }

  /** Like `allSeasonMatchingContactLabelsIds()`, but for the section of the label. */
  allSeasonMatchingParentSectionContactLabelIds(contactLabelId: number | undefined): number[] {
    const label = this.known.find((known) => known.contactLabelId === contactLabelId);
    return this.allSeasonMatchingContactLabelsIds(label?.parentSectionContactLabelId);
  }

  /**
   * Loads the latest labels. Call it before you save a nested record, such as the website data of a team, because such
   * a record is sent as a whole. Returns false if it fails, and tells the person why.
   */
  async refresh(): Promise<boolean> {
    return (await toastOnError(this.toasts, this.fetch())) !== false;
  }

  /**
   * Saves the given fields. Returns false if the server refuses, and tells the person why. With `before`, changes that
   * others have made to a nested record since then stay.
   */
  async updateContactLabel(
    fields: Partial<ContactLabel>,
    before?: Partial<ContactLabel>,
  ): Promise<ContactLabel | false> {
    const request = { ...sendable(fields), ...(before && { before: sendable(before) }) };
    const answer = await toastOnError(this.toasts, this.wss.request('saveUpdateContactLabel', request));
    if (!answer) return false;
    await this.mergeContactLabels([...(answer.contactLabels ?? []), answer.contactLabel]);
    return answer.contactLabel;
  }

  async reorderContactLabel(place: Request<'reorderContactLabel'>): Promise<boolean> {
    const { contactLabelId, parentContactLabelId, orderIndex } = place;
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('reorderContactLabel', { contactLabelId, parentContactLabelId, orderIndex }),
    );
    if (answer) {
      await this.mergeContactLabels(answer.contactLabels);
    }
    return !!answer;
  }

  async deleteContactLabel(contactLabelId: number): Promise<'Success' | 'hasChildLabels' | false> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('deleteContactLabel', { contactLabelId }),
    );
    if (!answer) return false;
    if (answer.childLabels?.length) return 'hasChildLabels';

    const deleted = new Set(answer.deletedContactLabelIds);
    const labels = this.known.filter((label) => deleted.has(label.contactLabelId));
    await this.mergeContactLabels(labels.map((label) => ({ ...label, deletedDate: Date.now() })));
    return answer.deletedContactLabelIds ? 'Success' : false;
  }

  async updateShowMembershipSeason(contactLabelId: number, clubSeasonId: number): Promise<void> {
    const request = this.wss.request('showMembershipSeason', { contactLabelId, clubSeasonId });
    const answer = await toastOnError(this.toasts, request);
    if (answer) {
      await this.mergeContactLabels([answer.contactLabel]);
    }
  }

  private async load(): Promise<void> {
    const stale = await this.isStale(this.clubs.getCurrentClub().lastEditedTimestamp);
    await this.labels.load();
    // On a new device, home is waiting for the first labels, so they are loaded at once.
    if (!this.labels.currentLabels) {
      await this.fetch();
    } else if (stale) {
      this.getLatestContactLabels();
    }
  }

  private async isStale(clubEdited: number): Promise<boolean> {
    const synced = await this.store.getClubSyncTime(SyncTimeKey.contactLabelsSyncTime);
    return !synced || clubEdited > synced;
  }

  private async fetch(): Promise<void> {
    const sent = Date.now();
    const { lastEditedTimestamp: edited } = this.clubs.getCurrentClub();
    if (!this.labels.currentLabels) {
      this.basics.labelsLoaded.next(undefined);
    }
    const asked = this.wss.request('getContactLabels', {}, { noDuplicates: true });
    const { contactLabels } = await asked.catch((error) => {
      if (!this.labels.currentLabels && isWorthReporting(error)) {
        this.basics.labelsLoaded.next(false);
      }
      throw error;
    });
    await this.mergeContactLabels(contactLabels);
    this.basics.labelsLoaded.next(true);
    // The stored time comes from the server. If the device's clock is fast, its own time would hide the next new team.
    const known = edited > 0 ? Math.min(edited, sent) : sent;
    await this.store.setClubSyncTime(SyncTimeKey.contactLabelsSyncTime, false, known);
  }

  private currentOf(all: ContactLabel[]): ContactLabel[] {
    if (this.current?.all !== all) {
      this.current = { all, labels: all.filter(isInCurrentSeason) };
    }
    return this.current.labels;
  }

  private reportStructure(): void {
    void this.alerts
      .create({
        header: 'contacts.structure.header',
        message: 'contacts.structure.message',
        buttons: ['Ok'],
      })
      .then((alert) => alert.present());
    this.sheets.clubStructureError(this.account.getCurrentUser().email, this.clubs.getCurrentClub().club);
  }
}

/** Removes the fields that only the app uses, and the members' records in the contacts of a team's page. */
function sendable({ childLabels, parentSectionName, clubRole, ...fields }: Partial<ContactLabel>) {
  void [childLabels, parentSectionName, clubRole];
  const { sitesData } = fields;
  const contacts = sitesData?.teamPage?.contacts?.map((entry) => ({ ...entry, contact: undefined }));
  if (!contacts) return fields;
  return { ...fields, sitesData: { ...sitesData, teamPage: { ...sitesData?.teamPage, contacts } } };
}
