import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { SiteDocument } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { moved } from '../data/moved';
import { SiteWriter } from '../data/site-writer';
import { WebDocsService } from '../data/web-docs.service';

const documentIcons: Record<string, string> = {
  PDF: 'reader-outline',
  WORD: 'document-text-outline',
  EXCL: 'grid-outline',
};

/** Manages the documents in a block of a page: upload, select, rename and sort them. */
@Component({
  selector: 'app-document-uploads',
  imports: [
    ionic,
    LoadingStateComponent,
    ModalHeadComponent,
    CdkDrag,
    CdkDropList,
    DateTimePipe,
    DragGripComponent,
    DndDirective,
    TranslatePipe,
  ],
  templateUrl: './documents-block.page.html',
  styleUrl: './documents-block.page.css',
})
export class DocumentUploadsComponent extends FormScreen<SiteDocument[]> {
  protected readonly documents = inject(WebDocsService);

  readonly documentsBlock = input.required<SiteDocument[]>();
  /** True for authors of reports. They can add documents, but not delete any. */
  readonly readOnly = input(!inject(SiteWriter).mayEdit(inject(ClubService).getCurrentClub()));

  /** True while the documents of this block are shown, false for all documents of the club. */
  protected readonly addDocumentspage = linkedSignal(() => !!this.documentsBlock().length);
  /** The block's original documents, without those that were deleted here. */
  private readonly remainingOriginals = linkedSignal(() => this.documentsBlock());
  protected readonly selectedDocuments = linkedSignal(() => this.documentsBlock());
  protected readonly hasChanges = computed(() => this.selectedDocuments() !== this.remainingOriginals());
  /** The ids of the selected documents, in the order in which the person has selected them. */
  protected readonly selectedDocumentIds = linkedSignal(() => this.documentsBlock().map(({ id }) => id));
  protected readonly listAllDocuments = toSignal(this.documents.getViewSiteDocs());
  protected readonly isNew = computed(() => !this.documentsBlock().length);
  protected readonly renamedDocumentId = signal(-1);
  private previousName = '';

  protected readonly iconOf = ({ type }: SiteDocument) => documentIcons[type] ?? 'document-outline';
  protected readonly sizeOf = ({ sizeBytes }: SiteDocument) => `${Math.round(sizeBytes / 1024)} KB`;

  protected isSelected({ id }: SiteDocument): boolean {
    return this.selectedDocumentIds().includes(id);
  }

  protected toggleSelection(id: number): void {
    this.selectedDocumentIds.update((ids) =>
      ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id],
    );
  }

  /** Uploads the files one after another, and selects each of them. */
  protected readonly uploadFiles = new Task(async (files: FileList | null) => {
    for (const file of Array.from(files ?? [])) {
      const stored = await this.documents.uploadFile(file, file.name);
      if (!stored) continue;
      this.toggleSelection(stored.id);
      if (this.addDocumentspage()) {
        this.selectedDocuments.update((documents) => [...documents, { ...stored }]);
      }
    }
  });

  protected async uploadSelectedFiles(event: Event): Promise<void> {
    const field = event.target as HTMLInputElement;
    await this.uploadFiles.run(field.files);
    field.value = '';
  }

  protected async deleteDoc(document: SiteDocument): Promise<void> {
    const isSure = await this.alerts.confirm('website.sure', 'website.documents.deleteSure', 'Delete');
    if (!isSure || !(await this.documents.deleteDoc(document))) return;

    if (this.isSelected(document)) {
      this.toggleSelection(document.id);
    }
    const isOther = ({ id }: SiteDocument) => id !== document.id;
    if (this.selectedDocuments().every(isOther)) return;

    const left = this.selectedDocuments().filter(isOther);
    this.remainingOriginals.update((before) => (this.hasChanges() ? before.filter(isOther) : left));
    this.selectedDocuments.set(left);
  }

  /** Deleted documents have to be removed from the block, even if the person cancels. */
  protected override resultOnDismiss(): SiteDocument[] | undefined {
    return this.remainingOriginals() === this.documentsBlock() ? undefined : this.remainingOriginals();
  }

  protected addDocumentBlock(): void {
    const known = new Set(this.selectedDocuments().map(({ id }) => id));
    const added = this.selectedDocumentIds().flatMap((id) => {
      const document = known.has(id) ? undefined : this.listAllDocuments()?.find((one) => one.id === id);
      return document ? [{ ...document }] : [];
    });
    this.selectedDocuments.update((documents) => [...documents, ...added]);
    this.endRename();
    this.addDocumentspage.set(true);
  }

  protected closeWithDocuments(): void {
    this.endRename();
    void this.close(this.selectedDocuments());
  }

  protected startRename({ id, fileName }: SiteDocument): void {
    this.endRename();
    this.previousName = fileName;
    this.renamedDocumentId.set(id);
  }

  /** Stops renaming a document. If the name is empty, the previous one is restored. */
  protected endRename(): void {
    const renamed = this.selectedDocuments().find(({ id }) => id === this.renamedDocumentId());
    if (renamed && !renamed.fileName.trim()) {
      this.renameDocument(renamed.id, this.previousName);
    }
    this.renamedDocumentId.set(-1);
  }

  protected renameDocument(id: number, fileName: string): void {
    this.selectedDocuments.update((documents) =>
      documents.map((one) => (one.id === id ? { ...one, fileName } : one)),
    );
  }

  protected removeDocument(document: SiteDocument): void {
    this.selectedDocuments.update((documents) => documents.filter(({ id }) => id !== document.id));
    if (this.isSelected(document)) {
      this.toggleSelection(document.id);
    }
    if (!this.selectedDocuments().length) {
      this.addDocumentspage.set(false);
    }
  }

  protected reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    this.selectedDocuments.update((documents) => moved(documents, previousIndex, currentIndex));
  }
}
