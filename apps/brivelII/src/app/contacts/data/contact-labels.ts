import { inject } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { runInBackground } from '@app/session/data/run-in-background';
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
import { buildLabelTree, flattenLabels, labelIdsAcrossSeasons } from './label-tree';

/** The club's labels: its teams, groups and sections. Loads and changes them, and builds their tree. */
export abstract class ContactLabels {
  protected readonly socket = inject(WebsocketService);
  protected readonly toasts = inject(ToastService);
  protected readonly account = inject(UserAccountService);
  protected readonly clubs = inject(ClubService);
  protected readonly addressBook = inject(AddressBookService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly labels = inject(StoredLabelsService);
  private readonly alerts = inject(AlertsService);
  private readonly errorSheet = inject(PushToSheetService);

  private readonly reloadRequested = new Subject<void>();
  private readonly basics = inject(ClubBasicsService);
  private currentSeasonCache?: { allLabels: ContactLabel[]; currentLabels: ContactLabel[] };
  /** Caches up to two trees for each list of labels. The key tells whether the tree includes deleted labels. */
  private readonly treeCache = new WeakMap<readonly ContactLabel[], Map<boolean, ContactLabel[]>>();

  /** The labels of all seasons, including deleted ones, or undefined until they are known. */
  readonly allContactLabels: Observable<ContactLabel[] | undefined> = this.labels.labels;
  /** The labels of the current season, including deleted ones, or undefined until they are known. */
  readonly currentContactLabels: Observable<ContactLabel[] | undefined> = this.labels.labels.pipe(
    map((labels) => labels && this.currentSeasonLabels(labels)),
    distinctUntilChanged(),
  );

  constructor() {
    this.store.clubIsLoaded
      .pipe(filter(Boolean))
      .subscribe(() => this.runInBackground(this.loadStoredLabels()));
    this.basics.retry.subscribe(() => {
      if (!this.labels.currentLabels) {
        this.runInBackground(this.fetchLabels());
      }
    });
    this.reloadRequested.pipe(debounceTime(500)).subscribe(() => this.runInBackground(this.fetchLabels()));
    this.addressBook.updatedClub
      .pipe(filter(Boolean))
      .subscribe((club) => this.runInBackground(this.fetchIfStale(club.lastEditedTimestamp)));
  }

  private runInBackground(work: Promise<unknown>): void {
    runInBackground(work, 'The labels');
  }

  /** All labels that have been loaded so far. */
  protected get knownLabels(): ContactLabel[] {
    return this.labels.currentLabels ?? [];
  }

  /** Loads the labels from the server. Several calls in a row send only one request. */
  getLatestContactLabels(): void {
    this.reloadRequested.next();
  }

  mergeContactLabels(labels: ContactLabel[]): Promise<ContactLabel[]> {
    return this.labels.merge(labels);
  }

  async allContactLabelsAsMap(): Promise<Map<number, ContactLabel>> {
    const labels = await firstDefinedValue(this.allContactLabels);
    if (!labels.length) throw new Error('The club has no teams or groups');
    return labelsById(labels);
  }

  /** Returns the labels of a season. The id of the current season is 0. */
  getSeasonContactLabelsById(clubSeasonId: number): ContactLabel[] {
    const labels = this.knownLabels;
    if (!clubSeasonId) return this.currentSeasonLabels(labels);
    return labels.filter(({ archiveSeasonId }) => archiveSeasonId === clubSeasonId);
  }

  /** Returns the tree of the current season, without deleted labels. */
  getLabelTree(): ContactLabel[] {
    return this.setupLabelTree(false);
  }

  /** Builds a tree of labels, and caches it. */
  setupLabelTree(includeDeleted: boolean, labels = this.getSeasonContactLabelsById(0)): ContactLabel[] {
    const cachedTrees = this.treeCache.get(labels) ?? new Map<boolean, ContactLabel[]>();
    this.treeCache.set(labels, cachedTrees);
    const cachedTree = cachedTrees.get(includeDeleted);
    if (cachedTree) return cachedTree;

    const { roots, hasNoCycle } = buildLabelTree(labels, includeDeleted);
    cachedTrees.set(includeDeleted, roots);
    if (!hasNoCycle) {
      this.reportBrokenTree();
    }
    return roots;
  }

  private reportBrokenTree(): void {
    void this.showBrokenTreeAlert();
    this.errorSheet.clubStructureError(this.account.getCurrentUser().email, this.clubs.getCurrentClub().club);
  }

  private async showBrokenTreeAlert(): Promise<void> {
    const alert = await this.alerts.create({
      header: 'contacts.structure.header',
      message: 'contacts.structure.message',
      buttons: ['Ok'],
    });
    await alert.present();
  }

  /** Returns the tree as a list: each label is followed by those below it. */
  flattenLabelTree(rebuild = false, includeDeleted = false, labels?: ContactLabel[]): ContactLabel[] {
    if (rebuild && labels) {
      this.treeCache.delete(labels);
    }
    return flattenLabels(this.setupLabelTree(includeDeleted, labels));
  }

  /** Returns all labels below this one. */
  findSubLabels(contactLabelId: number): ContactLabel[] {
    const label = this.flattenLabelTree().find((node) => node.contactLabelId === contactLabelId);
    return flattenLabels(label?.childLabels ?? []);
  }

  /**
   * Each season has its own copy of a label, with another id. Returns the ids of these copies, including the given one.
   */
  allSeasonMatchingContactLabelsIds(contactLabelId: number | undefined, currentOnly = false): number[] {
    if (!contactLabelId) return [];
    return labelIdsAcrossSeasons(contactLabelId, this.knownLabels, currentOnly);
  }

  /** Returns the ids that the section of this label has in all seasons. */
  allSeasonMatchingParentSectionContactLabelIds(contactLabelId: number | undefined): number[] {
    const label = this.knownLabels.find((candidate) => candidate.contactLabelId === contactLabelId);
    return this.allSeasonMatchingContactLabelsIds(label?.parentSectionContactLabelId);
  }

  /**
   * Loads the latest labels. Call it before you save a team's website data. They are saved as a whole, so old data
   * would overwrite newer changes.
   */
  async refreshLabels(): Promise<boolean> {
    const result = await toastOnError(this.toasts, this.fetchLabels());
    return result !== false;
  }

  /**
   * Saves some fields of a label. Pass the old values in `before`, so that the server can keep changes by other people.
   */
  async updateContactLabel(
    fields: Partial<ContactLabel>,
    before?: Partial<ContactLabel>,
  ): Promise<ContactLabel | false> {
    const request: Request<'saveUpdateContactLabel'> = withoutAppOnlyFields(fields);
    if (before) {
      request.before = withoutAppOnlyFields(before);
    }
    const answer = await toastOnError(this.toasts, this.socket.request('saveUpdateContactLabel', request));
    if (!answer) return false;

    await this.mergeContactLabels([...(answer.contactLabels ?? []), answer.contactLabel]);
    return answer.contactLabel;
  }

  async reorderContactLabel(position: Request<'reorderContactLabel'>): Promise<boolean> {
    const { contactLabelId, parentContactLabelId, orderIndex } = position;
    const fields = { contactLabelId, parentContactLabelId, orderIndex };
    const answer = await toastOnError(this.toasts, this.socket.request('reorderContactLabel', fields));
    if (!answer) return false;

    await this.mergeContactLabels(answer.contactLabels);
    return true;
  }

  async deleteContactLabel(contactLabelId: number): Promise<'Success' | 'hasChildLabels' | false> {
    const request = this.socket.request('deleteContactLabel', { contactLabelId });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;
    if (answer.childLabels?.length) return 'hasChildLabels';

    const deletedIds = new Set(answer.deletedContactLabelIds);
    const deletedLabels = this.knownLabels.filter((label) => deletedIds.has(label.contactLabelId));
    await this.mergeContactLabels(deletedLabels.map((label) => ({ ...label, deletedDate: Date.now() })));
    return answer.deletedContactLabelIds ? 'Success' : false;
  }

  async updateShowMembershipSeason(contactLabelId: number, clubSeasonId: number): Promise<void> {
    const request = this.socket.request('showMembershipSeason', { contactLabelId, clubSeasonId });
    const answer = await toastOnError(this.toasts, request);
    if (answer) {
      await this.mergeContactLabels([answer.contactLabel]);
    }
  }

  /** Loads the labels from the device, and then from the server if they may have changed there. */
  private async loadStoredLabels(): Promise<void> {
    const areLabelsStale = await this.areLabelsStale(this.clubs.getCurrentClub().lastEditedTimestamp);
    await this.labels.load();
    // On a new device, home is waiting for the first labels, so they are loaded at once.
    if (!this.labels.currentLabels) {
      await this.fetchLabels();
    } else if (areLabelsStale) {
      this.getLatestContactLabels();
    }
  }

  private async fetchIfStale(clubEditedAt: number): Promise<void> {
    if (await this.areLabelsStale(clubEditedAt)) {
      await this.fetchLabels();
    }
  }

  private async areLabelsStale(clubEditedAt: number): Promise<boolean> {
    const lastSyncedAt = await this.store.getClubSyncTime(SyncTimeKey.contactLabelsSyncTime);
    return !lastSyncedAt || clubEditedAt > lastSyncedAt;
  }

  private async fetchLabels(): Promise<void> {
    const sentAt = Date.now();
    const clubEditedAt = this.clubs.getCurrentClub().lastEditedTimestamp;
    if (!this.labels.currentLabels) {
      this.basics.labelsLoaded.next(undefined);
    }
    const contactLabels = await this.requestLabels();
    await this.mergeContactLabels(contactLabels);
    this.basics.labelsLoaded.next(true);
    // The device's clock may be fast, so the next sync continues from the server's time.
    const syncedUntil = clubEditedAt > 0 ? Math.min(clubEditedAt, sentAt) : sentAt;
    await this.store.storeClubSyncTime(SyncTimeKey.contactLabelsSyncTime, syncedUntil);
  }

  private async requestLabels(): Promise<ContactLabel[]> {
    try {
      const answer = await this.socket.request('getContactLabels', {}, { noDuplicates: true });
      return answer.contactLabels;
    } catch (error) {
      if (!this.labels.currentLabels && isWorthReporting(error)) {
        this.basics.labelsLoaded.next(false);
      }
      throw error;
    }
  }

  /**
   * Returns the labels of the current season. The list is cached, because `treeCache` needs the same object each time.
   */
  private currentSeasonLabels(allLabels: ContactLabel[]): ContactLabel[] {
    if (this.currentSeasonCache?.allLabels !== allLabels) {
      this.currentSeasonCache = { allLabels, currentLabels: allLabels.filter(isInCurrentSeason) };
    }
    return this.currentSeasonCache.currentLabels;
  }
}

/** Removes data that only the app uses, such as `childLabels`. */
function withoutAppOnlyFields(label: Partial<ContactLabel>): Partial<ContactLabel> {
  const fields = { ...label };
  delete fields.childLabels;
  delete fields.parentSectionName;
  delete fields.clubRole;

  const { sitesData } = fields;
  const teamPage = sitesData?.teamPage;
  if (!teamPage?.contacts) return fields;

  const contacts = teamPage.contacts.map((entry) => ({ ...entry, contact: undefined }));
  return { ...fields, sitesData: { ...sitesData, teamPage: { ...teamPage, contacts } } };
}
