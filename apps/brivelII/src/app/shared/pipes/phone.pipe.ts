import { Pipe, type PipeTransform } from '@angular/core';
import { formatPhoneNumber } from '../data/phone';

@Pipe({ name: 'phone' })
export class PhonePipe implements PipeTransform {
  readonly transform = formatPhoneNumber;
}
