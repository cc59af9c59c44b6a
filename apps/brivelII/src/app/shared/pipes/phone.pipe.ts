import { Pipe, type PipeTransform } from '@angular/core';
import { phone } from '../data/phone';

@Pipe({ name: 'phone' })
export class PhonePipe implements PipeTransform {
  readonly transform = phone;
}
