/*
 * Builds the address of the form from the given url and preview data and shows it in an iframe.
 * The shape buttons change only the CSS class of the frame. The address doesn't depend on the
 * shape, so switching keeps the loaded form and the answers typed into it.
 */
import { Component, computed, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { ShapeButtonsComponent, type Shape } from '../components/shape-buttons.component';
import type { PreviewData } from '../data/form-preview.service';

/** Shows the club's questions in a frame, as on a phone, a tablet or a computer. Nothing is saved there. */
@Component({
  selector: 'app-reg-form-preview',
  imports: [ionic, ModalHeadComponent, SafePipe, ShapeButtonsComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'regForms.previewTitle' | translate" />
    <ion-content [scrollY]="false">
      <div class="stage">
        <iframe
          [class]="shape()"
          [src]="frameUrl() | safe: 'resourceUrl'"
          [title]="'regForms.previewTitle' | translate"
        ></iframe>
      </div>
      <app-shape-buttons [(shape)]="shape" />
    </ion-content>
  `,
  styleUrl: './preview-frame.css',
})
export class RegFormPreviewModal extends ModalScreen<void> {
  readonly data = input.required<PreviewData>();
  readonly url = input.required<string>();

  /**
   * The width is read once, when the modal is created. A window of 400 pixels starts with desktop,
   * one of 568 or more with mobile.
   */
  protected readonly shape = signal<Shape>(innerWidth < 568 ? 'desktop' : 'mobile');
  protected readonly frameUrl = computed(() => {
    const { viewAs, justLive } = this.data();
    const parameters = new URLSearchParams({ viewAs, justLive: String(justLive), preview: 'true' });
    // The url must not have a query of its own. With ALL and true, the added part is
    // ?viewAs=ALL&justLive=true&preview=true.
    return `${this.url()}?${parameters}`;
  });
}
