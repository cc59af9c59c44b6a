/*
 * Passes one editing object on to the template and keeps no state or logic of its own. The object
 * is required and imported only as a type, so the parent has to create and own it.
 */
import { CdkDrag, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, input } from '@angular/core';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { QuestionEditing } from '../data/question-editing';

/** The fields to edit a question. */
@Component({
  selector: 'app-question-fields',
  imports: [ionic, CdkDrag, CdkDropList, DragGripComponent, TranslatePipe],
  templateUrl: './question-fields.component.html',
  styleUrl: './question-fields.component.css',
})
export class QuestionFieldsComponent {
  readonly editor = input.required<QuestionEditing>();
}
