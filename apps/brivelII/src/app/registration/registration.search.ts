/*
 * Makes two destinations of the registration area findable through the app's search: the club's
 * registration form and the page for entering a team code. Each entry ties an icon and a target to
 * the phrases that people may type, in English and Spanish. The form is opened through a function
 * name, the code page through a path. Nothing here runs; it is plain data that the search takes
 * from the default export.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * The phrases are separated by commas, not by lines, so one phrase can continue on the next line,
 * as "swimmer or not" does. A missing comma would join two phrases into one. Some words, such as
 * "gluten" and "diabetes", appear twice because both languages share them. The satisfies check at
 * the end reports entries that don't fit SearchEntry, but keeps their exact types.
 */
export default [
  {
    name: 'clubQuestions',
    icon: 'document-text-outline',
    opens: { funcName: 'registrationForm' },
    words: `
      vaccination, panic attack, anxiety, ansiedad, ataque de pánico,
      he has a heart condition,
      where do I write the allergy,
      dónde pongo la alergia,
      contacto de urgencia, cambiar el teléfono de emergencia,
      who to call in emergency, tiene asma,
      papel del médico,
      mi hijo es diabético,
      blood type, inhaler, epipen, bee sting, peanut, gluten, lactose, vegan, pills, insulin, swimmer or
      not, doctor’s name, health insurance number, hearing aid, wheelchair,
      grupo sanguíneo, inhalador, picadura, cacahuete, gluten, lactosa, vegano, pastillas, insulina,
      sabe nadar, nombre del médico, audífono,
      waiver, liability waiver, sign the waiver, health declaration,
      exención de responsabilidad, hoja de consentimiento,
      diabetes, epilepsy, glasses, my child takes medicine, ADHD, autism, special needs, change the
      emergency contact, vegetarian, food allergy, celiac, doctor’s certificate, health check,
      diabetes, epilepsia, toma medicación, autismo, necesidades especiales, cambiar el contacto de
      emergencia, celíaco, intolerancia, revisión médica,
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
      how do I join with the link, type the code,
      el enlace no va,
      coach sent me a link, dónde meto el código, me han mandado un enlace,
      where do I enter the code, qr code from the coach, invitation expired, invited but can’t join,
      link opens nothing,
      dónde pongo el código, qr del entrenador, invitación caducada,
      email with the link, where is the invitation link, link doesn’t work,
      no encuentro el enlace, el enlace no funciona,
      my code doesn’t work, where do I find the code, coach gave me a code, join my child’s team,
      el código no funciona, dónde está el código, el entrenador me ha dado un código,
      rejoin, come back to the club, volver al club,
      team code, join another team, i have a code, enter the code, link has expired, invitation code,
      join a group, join a team, second team, code from my coach, enter invitation,
      código de equipo, unirme a otro equipo, tengo un código, enlace caducado, entrar en un grupo,
      unirme, código del entrenador
    `,
  },
] satisfies SearchEntry[];
