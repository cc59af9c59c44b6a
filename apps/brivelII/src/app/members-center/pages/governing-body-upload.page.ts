import { Component, computed, inject, input, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { CameraService } from '@app/platform/data/camera.service';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { SpreadsheetsService, spreadsheetTypes } from '@app/shared/data/files/spreadsheets.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { BrivelSettings, Contact } from '@common/wire/contacts';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { documentAttachOutline } from 'ionicons/icons';
import { matchRegistrations, type Registration } from '../data/governing-body-list';

/** Marks the members whom the governing body has on its list. Closes with those who were changed. */
@Component({
  selector: 'app-governing-body-upload',
  imports: [
    DndDirective,
    IonButton,
    IonContent,
    IonFooter,
    IonIcon,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonToolbar,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  template: `
    <app-vimbly-header
      [otherTitle]="'membersCenter.tools.' + (forHockey() ? 'ehUpload' : 'ngbUpload') | translate"
      [swipeClose]="false"
    />
    <ion-content>
      @if (rows()) {
        <p>
          {{ 'membersCenter.upload.found' | translate: { count: matches().found.length, of: total() } }}
        </p>
        @if (matches().unknown.length) {
          <section>
            <h2 class="head">{{ 'membersCenter.upload.unknown' | translate }}</h2>
            <ion-list>
              @for (row of matches().unknown; track $index) {
                <ion-item>
                  <ion-label class="clip">{{ row.join(' · ') }}</ion-label>
                </ion-item>
              }
            </ion-list>
          </section>
        }
      } @else {
        <p>{{ 'membersCenter.upload.' + (forHockey() ? 'explainEH' : 'explainNGB') | translate }}</p>
        <div class="card drop" appDnd (fileDropped)="read.run($event[0])">
          @if (read.running()) {
            <ion-spinner />
          } @else {
            <ion-icon name="document-attach-outline" aria-hidden="true" />
            <ion-button (click)="choose()">{{ 'membersCenter.upload.choose' | translate }}</ion-button>
          }
        </div>
      }
    </ion-content>
    @if (rows()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" [disabled]="!changes().length || save.running()" (click)="save.run()">{{
            'membersCenter.upload.mark' | translate: { count: changes().length }
          }}</ion-button>
          <ion-button expand="block" fill="clear" (click)="rows.set(undefined)">{{
            'membersCenter.upload.another' | translate
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    .drop {
      display: grid;
      justify-items: center;
      gap: var(--space-3);
      padding: var(--space-5);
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
export class GoverningBodyUploadPage extends ModalScreen<Contact[]> {
  private readonly book = inject(AddressBookService);
  private readonly chooser = inject(CameraService);
  private readonly progress = inject(ProgressService);
  private readonly spreadsheets = inject(SpreadsheetsService);

  readonly members = input.required<Contact[]>();
  /** The list is of those who agreed to what the national hockey body asks. */
  readonly forHockey = input.required<boolean>();

  protected readonly rows = signal<string[][] | undefined>(undefined);
  protected readonly matches = computed(() => matchRegistrations(this.rows() ?? [], this.members()));
  protected readonly total = computed(() => this.matches().found.length + this.matches().unknown.length);
  /** Who is marked already needs nothing. */
  protected readonly changes = computed(() =>
    this.matches().found.filter((one) => {
      const before = one.member.brivelSettings;
      return Object.entries(this.marksOf(one)).some(([name, value]) => before?.[name] !== value);
    }),
  );

  protected readonly read = new Task(async (file: File | undefined) => {
    const sheets = file && (await this.spreadsheets.read(file));
    if (sheets) this.rows.set(sheets.flatMap(({ rows }) => rows));
  });

  /** One after the other. Who was refused is still there to be tried again. */
  protected readonly save = new Task(async () => {
    const changed: Contact[] = [];
    await this.progress.each('membersCenter.upload.saving', this.changes(), async (one) => {
      const { address, userAccountId } = one.member;
      const brivelSettings = { ...one.member.brivelSettings, ...this.marksOf(one) };
      const saved = await this.book.updateProfileFields({
        addressId: address.addressId,
        addressBookId: address.addressBookId,
        targetUserAccountId: userAccountId,
        updateFields: { brivelSettings },
      });
      if (saved) changed.push({ ...one.member, brivelSettings });
    });
    await this.close(changed);
  });

  constructor() {
    super();
    addIcons({ documentAttachOutline });
  }

  protected async choose(): Promise<void> {
    const [file] = await this.chooser.chooseFiles({ accept: spreadsheetTypes });
    await this.read.run(file);
  }

  private marksOf({ number }: Registration): BrivelSettings {
    if (this.forHockey()) return { ehParticipation: true };
    return { ngbRegistration: true, ...(number && { ngbMembershipId: number }) };
  }
}
