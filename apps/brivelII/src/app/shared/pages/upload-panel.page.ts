import { Component, ElementRef, inject, input } from '@angular/core';
import { UploadPreviewComponent } from '../components/upload-progress.component';
import { ModalScreen } from '../modal.service';

/** A panel in the corner with the files that are being uploaded to a folder. People can use the page behind it. */
@Component({
  selector: 'app-upload-panel',
  imports: [UploadPreviewComponent],
  template: `
    <app-upload-progress
      [inModal]="true"
      [sessionFolderId]="sessionFolderId()"
      (probableResize)="closeIfEmpty($event)"
      (listToggled)="minimiseOrRestore($event)"
    />
  `,
  styles: `
    :host {
      position: relative;
      contain: content;
    }
  `,
})
export class UploadPanelPage extends ModalScreen<void> {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly sessionFolderId = input.required<number>();

  protected closeIfEmpty(fileCount: number): void {
    if (!fileCount) {
      void this.close();
    }
  }

  protected minimiseOrRestore(isOpen: boolean): void {
    const modal = this.element.closest('ion-modal');
    modal?.classList.toggle('minimised', !isOpen);
  }
}
