/*
 * Opens the scanner as a modal and passes the scanned text to the sign-in service, all within one
 * task. Closing the scanner without a result ends the task quietly, a failed request ends it with
 * a `RequestError`, and success sets `done`.
 */
import { Component, inject, signal } from '@angular/core';
import { QrSignInService } from '@app/session/data/qr-sign-in.service';
import { RequestError } from '@app/session/data/websocket.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { scanCode } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';

/** Scans the QR code of a browser, which is then signed in as the same person. */
@Component({
  selector: 'app-qr-reader',
  imports: [ionic, StandardHeaderComponent, TranslatePipe],
  templateUrl: './qr-reader.page.html',
  styleUrl: './qr-reader.page.css',
})
export class QrReaderPage {
  private readonly modals = inject(ModalService);
  private readonly qrSignIn = inject(QrSignInService);
  private readonly translations = inject(TranslateService);

  protected readonly done = signal(false);
  protected readonly bootScanner = new Task(async () => {
    // Without this reset, a success from an earlier scan would remain visible after a later scan
    // was cancelled or had failed.
    this.done.set(false);
    const text = await this.modals.open(scanCode, {});
    if (!text) return;
    try {
      await this.qrSignIn.adminSendQRLoginCode(text);
    } catch (error) {
      // A `RequestError` keeps its own message. Other errors are replaced by the translated text
      // about a different code.
      if (error instanceof RequestError) throw error;
      throw new RequestError(this.translations.instant('qrReader.otherCode'));
    }
    this.done.set(true);
  });
}
