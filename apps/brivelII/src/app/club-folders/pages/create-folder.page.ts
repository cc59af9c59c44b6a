import { Component, signal } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ModalScreen } from '@app/shared/modal.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonInput } from '@ionic/angular/ion-input';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamLocksComponent } from '../components/team-locks.component';

@Component({
  selector: 'app-create-folder',
  imports: [
    IonButton,
    IonContent,
    IonFooter,
    IonInput,
    IonToolbar,
    TeamLocksComponent,
    TranslatePipe,
    VimblyHeaderComponent,
  ],
  template: `
    <app-vimbly-header [otherTitle]="'clubFolders.createFolder' | translate" [swipeClose]="false" />
    <ion-content>
      <section>
        <ion-input
          autofocus
          labelPlacement="stacked"
          maxlength="120"
          [label]="'clubFolders.name' | translate"
          [value]="folderName()"
          (ionInput)="folderName.set($event.detail.value ?? '')"
          (keyup.enter)="save()"
        />
      </section>
      <section>
        <h2 class="head">{{ 'clubFolders.whoSees' | translate }}</h2>
        <app-team-locks [(chosen)]="teams" />
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!folderName().trim()" (click)="save()">
          {{ 'clubFolders.createFolder' | translate }}
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class CreateFolderComponent extends ModalScreen<{ folderName: string; contactLabelIds: number[] }> {
  protected readonly folderName = signal('');
  protected readonly teams = signal<number[]>([]);

  protected async save(): Promise<void> {
    const folderName = this.folderName().trim();
    if (folderName) await this.close({ folderName, contactLabelIds: this.teams() });
  }
}
