import { Component } from '@angular/core';

/** An empty page that replaces the tabs while they start again. The code that opens it also opens the next page. */
@Component({ selector: 'app-resume', template: '' })
export class ResumePage {}
