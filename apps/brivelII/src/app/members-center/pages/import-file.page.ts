import { Component, computed, inject, input } from '@angular/core';
import { CameraService } from '@app/platform/data/camera.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import {
  type Sheet,
  SpreadsheetsService,
  spreadsheetTypes,
} from '@app/shared/data/files/spreadsheets.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { removeEmptyRowsAndColumns } from '../data/sheet-rows';

/** Asks for a spreadsheet, and explains its format. */
@Component({
  selector: 'app-import-file',
  imports: [ionic, ModalHeadComponent, DndDirective, TranslatePipe],
  template: `
    <app-modal-head [title]="textKey('title') | translate" />
    <ion-content>
      <p>{{ textKey('explain') | translate }}</p>
      <table class="card">
        @for (row of exampleRows(); track $index) {
          <tr>
            @for (cell of row; track $index) {
              <td class="clip">{{ cell }}</td>
            }
          </tr>
        }
      </table>
      <div class="card drop" appDnd (fileDropped)="readFile.run($event[0])">
        @if (readFile.running()) {
          <ion-spinner />
        } @else {
          <ion-icon name="document-attach-outline" aria-hidden="true" />
          <ion-button (click)="chooseFile()">{{ 'importFile.choose' | translate }}</ion-button>
          <p class="soft">{{ 'importFile.types' | translate }}</p>
        }
      </div>
      <ion-button fill="clear" (click)="downloadExample()">
        <ion-icon slot="start" name="download-outline" />
        {{ 'importFile.example' | translate }}
      </ion-button>
    </ion-content>
  `,
  styles: `
    table {
      display: block;
      padding: var(--space-2);
      overflow-x: auto;
      font: var(--text-small);
    }
    td {
      padding: var(--space-1) var(--space-2);
    }
    .drop {
      display: grid;
      justify-items: center;
      gap: var(--space-3);
      padding: var(--space-5);
      text-align: center;
    }
    .drop.fileover {
      background: var(--first-tint);
    }
    .drop > ion-icon {
      font-size: 40px;
      color: var(--first-text);
    }
  `,
})
export class ImportFileComponent extends ModalScreen<Sheet[]> {
  private readonly camera = inject(CameraService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly language = inject(LanguageService);
  private readonly spreadsheets = inject(SpreadsheetsService);

  /** True if the spreadsheet contains membership numbers for existing members. */
  readonly memNumbers = input(false);

  protected readonly exampleRows = computed<string[][]>(() => {
    if (this.memNumbers()) {
      return [
        ['Noor Haddad', '20417', '31/08/2027'],
        ['Wren Ito', '20418', ''],
      ];
    }
    const heading = (field: string) => this.language.text(`contactsImport.headings.${field}`);
    return [
      ['fullName', 'email', 'mobile', 'dob'].map(heading),
      ['Noor Haddad', 'noor@club.example', '07700 900142', '14/02/1988'],
      ['Wren Ito', 'wren@club.example', '07700 900367', '30/09/2001'],
    ];
  });

  protected readonly readFile = new Task(async (file: File | undefined) => {
    if (!file) return;
    const sheets = await this.spreadsheets.readSheets(file);
    if (!sheets) return;

    // Errors in membership numbers name the line of the spreadsheet, so empty lines have to stay.
    const keepsEmptyRows = this.memNumbers();
    const result = sheets.map(({ name, rows }) => ({
      name,
      rows: keepsEmptyRows ? rows : removeEmptyRowsAndColumns(rows),
    }));
    await this.close(result);
  });

  protected textKey(name: string): string {
    return `importFile.${this.memNumbers() ? 'numbers' : 'members'}.${name}`;
  }

  protected async chooseFile(): Promise<void> {
    const [file] = await this.camera.chooseFiles({ accept: spreadsheetTypes });
    await this.readFile.run(file);
  }

  protected downloadExample(): void {
    const [firstRow = [], ...otherRows] = this.exampleRows();
    const fileName = this.memNumbers() ? 'member_numbers' : 'members';
    void this.downloads.makeCVS(firstRow, otherRows, fileName);
  }
}
