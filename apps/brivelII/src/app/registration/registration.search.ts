import type { SearchEntry } from '@app/area-search';

export default [
  {
    name: 'clubQuestions',
    icon: 'document-text-outline',
    opens: { funcName: 'registrationForm' },
    words: `
      register, registration form, my child’s allergies, medical information, asthma, injury, doctor,
      emergency contact, sign the declaration, consent form, fill in the form, nut allergy, health form,
      medical details, medical form, my injury, tell the club about an illness, consent,
      registration answers, sign a form, complete my registration, doctor’s number,
      formulario de inscripción, alergias de mi hijo, información médica, asma, médico,
      contacto de emergencia, firmar la declaración, autorización, ficha médica,
      alergia a los frutos secos, firmar un formulario, completar mi inscripción, datos médicos,
      decir una enfermedad,
      sign a document, signature, firma
    `,
  },
  {
    name: 'joinWithCode',
    icon: 'keypad-outline',
    opens: { appPath: '/teamCode' },
    words: `
      rejoin, come back to the club, volver al club,
      team code, join another team, i have a code, enter the code, link has expired, invitation code,
      join a group, join a team, second team, code from my coach, enter invitation,
      código de equipo, unirme a otro equipo, tengo un código, enlace caducado, entrar en un grupo,
      unirme, código del entrenador
    `,
  },
] satisfies SearchEntry[];
