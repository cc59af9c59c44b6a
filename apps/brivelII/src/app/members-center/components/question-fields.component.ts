import { CdkDrag, CdkDragHandle, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, input } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonInput } from '@ionic/angular/ion-input';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonTextarea } from '@ionic/angular/ion-textarea';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { TranslatePipe } from '@ngx-translate/core';
import type { QuestionEditing } from '../data/question-editing';

/** All that a club decides about a question. */
@Component({
  selector: 'app-question-fields',
  imports: [
    CdkDrag,
    CdkDragHandle,
    CdkDropList,
    IonButton,
    IonIcon,
    IonInput,
    IonItem,
    IonList,
    IonSelect,
    IonSelectOption,
    IonTextarea,
    IonToggle,
    TranslatePipe,
  ],
  templateUrl: './question-fields.component.html',
  styleUrl: './question-fields.component.css',
})
export class QuestionFieldsComponent {
  readonly editor = input.required<QuestionEditing>();
}
