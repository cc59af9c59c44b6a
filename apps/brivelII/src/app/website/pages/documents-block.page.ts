/*
 * Two lists drive this dialog: the ids ticked in the club's list, and the block's own documents
 * with their order and names. Uploading changes the ticked ids and, while the block is shown, the
 * block itself; addDocumentBlock later copies ticked documents that the block lacks. Edits stay in
 * signals until the dialog closes with the block's list. Deleting a document is the exception: it
 * takes effect at once through the service, so dismissing the dialog can still return a shortened
 * list.
 */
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
import { SiteWriter } from '../data/site-writer';
import { WebDocsService } from '../data/web-docs.service';
import { withItemMoved } from '../data/with-item-moved';

/**
 * Types without an entry here get the plain document icon in iconOf.
 */
const documentIcons: Record<string, string> = {
  PDF: 'reader-outline',
  WORD: 'document-text-outline',
  EXCL: 'grid-outline',
};
/**
 * Marks that no rename is in progress. endRename then finds no matching document and has nothing
 * to restore.
 */
const NO_DOCUMENT_ID = -1;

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

  /**
   * An empty list means a new block. The linked signals below start from this list and are reset
   * whenever the input receives another array.
   */
  readonly documentsBlock = input.required<SiteDocument[]>();
  /** True for authors of reports. They can add documents, but not delete any. */
  readonly readOnly = input(!inject(SiteWriter).canEditSite(inject(ClubService).getCurrentClub()));

  /** True while the documents of this block are shown, false for all documents of the club. */
  protected readonly addDocumentspage = linkedSignal(() => !!this.documentsBlock().length);
  /**
   * The documents that were in the block at the beginning, without those that the person has deleted from the club's
   * documents.
   */
  private readonly remainingOriginals = linkedSignal(() => this.documentsBlock());
  /**
   * Starts as the very same array as remainingOriginals. Changes must create a new array rather
   * than modify this one, because the input shares it.
   */
  protected readonly selectedDocuments = linkedSignal(() => this.documentsBlock());
  /**
   * Compares the arrays by identity, not by content. Moving a document away and back again
   * therefore still counts as a change.
   */
  protected readonly hasChanges = computed(() => this.selectedDocuments() !== this.remainingOriginals());
  /** The ids of the selected documents, in the order in which the person has selected them. */
  protected readonly selectedDocumentIds = linkedSignal(() => this.documentsBlock().map(({ id }) => id));
  /**
   * Undefined until the service emits its first list, which is why addDocumentBlock reads it with
   * optional chaining.
   */
  protected readonly listAllDocuments = toSignal(this.documents.getViewSiteDocs());
  protected readonly isNew = computed(() => !this.documentsBlock().length);
  /**
   * At most one document is being renamed at a time, so a single id is enough.
   */
  protected readonly renamedDocumentId = signal(NO_DOCUMENT_ID);
  /**
   * Holds the name from before the current rename, so that endRename can put it back.
   */
  private previousName = '';

  protected readonly iconOf = ({ type }: SiteDocument) => documentIcons[type] ?? 'document-outline';
  /**
   * Rounds to whole kilobytes: 1536 bytes give 1.5 and are shown as "2 KB", while 400 bytes are
   * shown as "0 KB".
   */
  protected readonly sizeOf = ({ sizeBytes }: SiteDocument) => `${Math.round(sizeBytes / 1024)} KB`;

  protected isSelected({ id }: SiteDocument): boolean {
    return this.selectedDocumentIds().includes(id);
  }

  /**
   * Adds a missing id at the end and removes one that is present. Callers that only want to remove
   * an id must check isSelected first, or they would select the document instead.
   */
  protected toggleSelection(documentId: number): void {
    this.selectedDocumentIds.update((selectedIds) => {
      const isSelected = selectedIds.includes(documentId);
      return isSelected ? selectedIds.filter((id) => id !== documentId) : [...selectedIds, documentId];
    });
  }

  /** Uploads the files one after another, and selects each of them. */
  protected readonly uploadFiles = new Task(async (files: FileList | null) => {
    // A missing file list is treated as empty. Awaiting each upload inside the loop keeps the
    // documents in the order of the chosen files.
    for (const file of Array.from(files ?? [])) {
      const document = await this.documents.uploadFile(file, file.name);
      // An upload without a result is skipped, and the loop goes on with the next file.
      if (document) {
        this.addUploadedDocument(document);
      }
    }
  });

  private addUploadedDocument(document: SiteDocument): void {
    this.toggleSelection(document.id);
    // While the list of all documents is shown, the upload is only ticked. It enters the block
    // when addDocumentBlock runs.
    const isBlockShown = this.addDocumentspage();
    if (isBlockShown) {
      this.selectedDocuments.update((documents) => [...documents, { ...document }]);
    }
  }

  protected async uploadSelectedFiles(event: Event): Promise<void> {
    const fileField = event.target as HTMLInputElement;
    await this.uploadFiles.run(fileField.files);
    // Browsers fire no change event when the same file is chosen twice in a row. Emptying the
    // field makes a repeated choice count again.
    fileField.value = '';
  }

  protected async deleteDoc(document: SiteDocument): Promise<void> {
    const isSure = await this.alerts.confirm('website.sure', 'website.documents.deleteSure', 'Delete');
    if (!isSure) return;
    const isDeleted = await this.documents.deleteDoc(document);
    if (!isDeleted) return;

    // The check matters, because toggling an id that isn't selected would select the deleted
    // document.
    if (this.isSelected(document)) {
      this.toggleSelection(document.id);
    }
    const isInBlock = this.selectedDocuments().some(({ id }) => id === document.id);
    if (isInBlock) {
      this.removeDeletedDocument(document);
    }
  }

  private removeDeletedDocument(deletedDocument: SiteDocument): void {
    const withoutDeleted = (documents: SiteDocument[]) =>
      documents.filter(({ id }) => id !== deletedDocument.id);
    const selectedDocuments = withoutDeleted(this.selectedDocuments());
    // Without other changes, both lists have to stay the same array, because `hasChanges` compares them.
    const hasOtherChanges = this.hasChanges();
    // For a block [A, B, C] without changes, deleting B gives both signals the same array [A, C],
    // so hasChanges stays false. If the order was already changed to [C, A, B], the originals
    // become [A, C] and the selection becomes [C, A]. The state has to be read before the two
    // signals are set.
    const originals = hasOtherChanges ? withoutDeleted(this.remainingOriginals()) : selectedDocuments;
    this.remainingOriginals.set(originals);
    this.selectedDocuments.set(selectedDocuments);
  }

  /** Deleted documents have to be removed from the block, even if the person cancels. */
  protected override resultOnDismiss(): SiteDocument[] | undefined {
    // The originals are replaced only when a document of the block is deleted, so a different
    // array is enough to detect it. Other edits are not part of this result.
    const hasDeletedDocuments = this.remainingOriginals() !== this.documentsBlock();
    return hasDeletedDocuments ? this.remainingOriginals() : undefined;
  }

  protected addDocumentBlock(): void {
    // With 4 and 7 in the block and 4, 7, 9, 2 selected, only 9 and 2 are appended, in that order.
    // Documents already in the block keep their position and their changed names.
    const idsInBlock = new Set(this.selectedDocuments().map(({ id }) => id));
    const addedIds = this.selectedDocumentIds().filter((id) => !idsInBlock.has(id));
    const addedDocuments = addedIds.flatMap((addedId) => {
      // An id that isn't in the loaded list is left out. The others are copied, so that the block
      // doesn't share objects with the club's list.
      const document = this.listAllDocuments()?.find(({ id }) => id === addedId);
      return document ? [{ ...document }] : [];
    });
    this.selectedDocuments.update((documents) => [...documents, ...addedDocuments]);
    this.endRename();
    this.addDocumentspage.set(true);
  }

  protected closeWithDocuments(): void {
    // Ending the rename first restores an emptied name before the list is handed over.
    this.endRename();
    void this.close(this.selectedDocuments());
  }

  protected startRename({ id, fileName }: SiteDocument): void {
    // The earlier rename must end before previousName is overwritten, or its document could get
    // the wrong name back.
    this.endRename();
    this.previousName = fileName;
    this.renamedDocumentId.set(id);
  }

  /** Stops renaming a document. If the name is empty, the previous one is restored. */
  protected endRename(): void {
    const renamedDocument = this.selectedDocuments().find(({ id }) => id === this.renamedDocumentId());
    // A name of only spaces counts as empty. If no document is being renamed, the comparison is
    // with undefined and gives false.
    const isNameEmpty = renamedDocument?.fileName.trim() === '';
    if (renamedDocument && isNameEmpty) {
      this.renameDocument(renamedDocument.id, this.previousName);
    }
    this.renamedDocumentId.set(NO_DOCUMENT_ID);
  }

  /**
   * Replaces the document by a copy, so the objects from the input keep their old names and
   * hasChanges notices the new array.
   */
  protected renameDocument(documentId: number, fileName: string): void {
    this.selectedDocuments.update((documents) =>
      documents.map((document) => (document.id === documentId ? { ...document, fileName } : document)),
    );
  }

  /**
   * Takes the document out of the block but leaves it among the club's documents. The id is
   * unselected as well, or addDocumentBlock would add it again.
   */
  protected removeDocument(document: SiteDocument): void {
    this.selectedDocuments.update((documents) => documents.filter(({ id }) => id !== document.id));
    if (this.isSelected(document)) {
      this.toggleSelection(document.id);
    }
    // An emptied block has nothing to show, so the person gets back to the list of all documents.
    if (!this.selectedDocuments().length) {
      this.addDocumentspage.set(false);
    }
  }

  protected reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    this.selectedDocuments.update((documents) => withItemMoved(documents, previousIndex, currentIndex));
  }
}
