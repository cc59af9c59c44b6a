import { inject, Service } from '@angular/core';
import type { ContactLabel } from '@common/wire/contacts';
import { ClubService } from './club.service';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

/**
 * The teams, sections and groups of the current club, as the device stores them. The services for members and for teams
 * both use this list.
 */
@Service()
export class StoredLabelsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly labelsOfClub = inject(ClubService).createClubState<ContactLabel[]>();

  /** All teams, sections and groups, including those that are deleted or belong to other seasons. */
  readonly labels = this.labelsOfClub.asObservable();

  get currentLabels(): ContactLabel[] | undefined {
    return this.labelsOfClub.value;
  }

  async load(): Promise<void> {
    const labels = await this.store.getCollectionData(StoreCollection.CONTACT_LABELS);
    if (labels.length) {
      this.labelsOfClub.next(labels);
    }
  }

  /** Adds labels, and replaces those with the same id. Returns all labels. */
  async merge(newLabels: readonly ContactLabel[]): Promise<ContactLabel[]> {
    const labels = new Map<number, ContactLabel>();
    for (const label of [...(this.currentLabels ?? []), ...newLabels]) {
      labels.set(label.contactLabelId, label);
    }
    const mergedLabels = [...labels.values()];
    this.labelsOfClub.next(mergedLabels);
    await this.store.updateStore({ collectionName: StoreCollection.CONTACT_LABELS, row: [...newLabels] });
    return mergedLabels;
  }
}
