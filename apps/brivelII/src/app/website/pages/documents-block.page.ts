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

const icons: Record<string, string> = {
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
  /** The authors of reports can add documents, but not delete those of others. */
  readonly readOnly = input(!inject(SiteWriter).mayEdit(inject(ClubService).getCurrentClub()));

  /** True while the documents of this block are shown, false for all documents of the club. */
  protected readonly addDocumentspage = linkedSignal(() => !!this.documentsBlock().length);
  /** The block's original documents, without those that were deleted here. */
  private readonly kept = linkedSignal(() => this.documentsBlock());
  protected readonly selectedDocuments = linkedSignal(() => this.documentsBlock());
  protected readonly hasChanges = computed(() => this.selectedDocuments() !== this.kept());
  /** The ids in the order of their selection. */
  protected readonly selectedDocumentIds = linkedSignal(() => this.documentsBlock().map(({ id }) => id));
  protected readonly listAllDocuments = toSignal(this.documents.getViewSiteDocs());
  protected readonly isNew = computed(() => !this.documentsBlock().length);
  protected readonly renaming = signal(-1);
  private nameBefore = '';

  protected readonly iconOf = ({ type }: SiteDocument) => icons[type] ?? 'document-outline';
  protected readonly sizeOf = ({ sizeBytes }: SiteDocument) => `${Math.round(sizeBytes / 1024)} KB`;

  protected isTicked({ id }: SiteDocument): boolean {
    return this.selectedDocumentIds().includes(id);
  }

  protected toggle(id: number): void {
    this.selectedDocumentIds.update((ids) =>
      ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id],
    );
  }

  /** Uploads the files one after another, and selects each of them. */
  protected readonly upload = new Task(async (files: FileList | null) => {
    for (const file of Array.from(files ?? [])) {
      const stored = await this.documents.uploadFile(file, file.name);
      if (!stored) continue;
      this.toggle(stored.id);
      if (this.addDocumentspage()) {
        this.selectedDocuments.update((documents) => [...documents, { ...stored }]);
      }
    }
  });

  protected async chosen(event: Event): Promise<void> {
    const field = event.target as HTMLInputElement;
    await this.upload.run(field.files);
    field.value = '';
  }

  protected async deleteDoc(document: SiteDocument): Promise<void> {
    const isSure = await this.alerts.confirm('website.sure', 'website.documents.deleteSure', 'Delete');
    if (!isSure || !(await this.documents.deleteDoc(document))) return;

    if (this.isTicked(document)) {
      this.toggle(document.id);
    }
    const isOther = ({ id }: SiteDocument) => id !== document.id;
    if (this.selectedDocuments().every(isOther)) return;

    const left = this.selectedDocuments().filter(isOther);
    this.kept.update((before) => (this.hasChanges() ? before.filter(isOther) : left));
    this.selectedDocuments.set(left);
  }

  /** Deleted documents have to be removed from the block, even if the person cancels. */
  protected override resultOnDismiss(): SiteDocument[] | undefined {
    return this.kept() === this.documentsBlock() ? undefined : this.kept();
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

  protected done(): void {
    this.endRename();
    void this.close(this.selectedDocuments());
  }

  protected startRename({ id, fileName }: SiteDocument): void {
    this.endRename();
    this.nameBefore = fileName;
    this.renaming.set(id);
  }

  /** Stops renaming a document. If the name is empty, the previous one is restored. */
  protected endRename(): void {
    const renamed = this.selectedDocuments().find(({ id }) => id === this.renaming());
    if (renamed && !renamed.fileName.trim()) {
      this.rename(renamed.id, this.nameBefore);
    }
    this.renaming.set(-1);
  }

  protected rename(id: number, fileName: string): void {
    this.selectedDocuments.update((documents) =>
      documents.map((one) => (one.id === id ? { ...one, fileName } : one)),
    );
  }

  protected remove(document: SiteDocument): void {
    this.selectedDocuments.update((documents) => documents.filter(({ id }) => id !== document.id));
    if (this.isTicked(document)) {
      this.toggle(document.id);
    }
    if (!this.selectedDocuments().length) {
      this.addDocumentspage.set(false);
    }
  }

  protected reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    this.selectedDocuments.update((documents) => moved(documents, previousIndex, currentIndex));
  }
}
