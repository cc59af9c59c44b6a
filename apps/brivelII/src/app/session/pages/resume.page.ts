import { Component } from '@angular/core';

/** Stands in for the tabs while they start anew; whoever leads here leads on. */
@Component({ selector: 'app-resume', template: '' })
export class ResumePage {}
