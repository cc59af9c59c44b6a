/*
 * Holds the Spanish wording of the help website as plain data, which `help.ts` merges into the
 * English topics when it creates the site. Each table is looked up by a key from the English side:
 * a subject’s key, a topic’s key or an English label. A key without a match leaves the English
 * text in place, so a misspelt key shows up as an untranslated page and not as an error. Icons,
 * pictures and films aren’t repeated here, because the merge keeps those of the English topic.
 */
import type { HelpPart } from './help';

/** The Spanish texts of a help page: title, description, steps, questions with their answers, and further tabs. */
type SpanishTopic = [
  title: string,
  description: string,
  steps: string[],
  questions: [string, string][],
  parts?: HelpPart[],
];

/**
 * The titles of the index pages, by the keys of `helpSubjects`, which are also the addresses of
 * these pages. For example, the page `finances` has the English title “Money” and gets “Dinero” in
 * `es/pages.json`. A subject that is added there but not here keeps its English title. Only the
 * page’s title changes: the tags that connect topics with their subject stay English on both
 * sides, so they still agree with each other. The menu is built from the English titles and
 * doesn’t read this table.
 */
export const spanishSubjects: Record<string, string> = {
  gettingStarted: 'Primeros pasos',
  eventnewspage: 'Calendario y noticias',
  finances: 'Dinero',
  managingyourmembers: 'Tus miembros',
  comms: 'Comunicación',
  brivelSites: 'Vuestra web',
  other: 'Más',
};

/**
 * The labels that all topic pages share, by their English wording and not by an id. Whoever
 * rewords such a label in `createTopicLayout` has to change the key here too, or the Spanish pages
 * show the new English label. The layout falls back to English for a missing key, but the Spanish
 * “first week” feature reads `Overview`, `Videos` and `FAQ` directly: without one of these, the
 * heading would be undefined, and `JSON.stringify` would drop it from the tab.
 */
export const spanishParts: Record<string, string> = {
  'How to do it': 'Cómo se hace',
  Overview: 'Resumen',
  Videos: 'Vídeos',
  FAQ: 'Preguntas',
};

/** The Spanish help pages, by their address. */
export const spanishTopics: Record<string, SpanishTopic> = {
  members: [
    'Invita a todo el mundo',
    'Invita a tus miembros con un enlace, con un código o uno a uno.',
    [
      'Abre las herramientas de administración y toca «Añadir miembros».',
      'Manda el enlace del club al chat de siempre de tu equipo.',
      'Acepta a quienes están en la sala de espera.',
    ],
    [
      [
        '¿Por qué hay alguien en la sala de espera?',
        'Tu club quiere comprobar quién entra. Basta un toque para aceptar a alguien.',
      ],
      ['¿Pueden los padres apuntar a sus hijos?', 'Sí. Añaden a cada hijo al entrar y responden por él.'],
    ],
  ],
  branding: [
    'Vuestros colores, vuestro escudo',
    'Dale a la app el aspecto de tu club, para que todos se sientan en casa.',
    [
      'Abre las herramientas de administración y toca «Personalizar la app».',
      'Elige vuestros dos colores, o deja que la cámara los lea de una camiseta.',
      'Añade el escudo y una foto de vuestro campo.',
    ],
    [['¿Quién ve los colores nuevos?', 'Todo el club, enseguida.']],
  ],
  desktop: [
    'En un ordenador',
    'Una pantalla grande ayuda con las listas largas. Inicia sesión en ella con tu móvil.',
    [
      'Abre la app en el navegador del ordenador.',
      'Elige «Entrar en un ordenador» en el menú de tu móvil.',
      'Apunta con la cámara al código de la pantalla.',
    ],
    [['¿Es seguro en un ordenador que usan otros?', 'Sí, si cierras la sesión antes de irte.']],
  ],
  calendar: [
    'Planifica la temporada',
    'Partidos, entrenamientos y eventos sociales en un solo calendario, con los colores de tu club.',
    [
      'Toca el «+» del calendario y elige el tipo de evento.',
      'Indica cuándo y dónde. Los entrenamientos pueden repetirse cada semana.',
      'Elige a quién se invita y publícalo.',
    ],
    [['¿Y si el campo está inundado?', 'Cancela el evento. La app avisa a todos los que dijeron que sí.']],
  ],
  availability: [
    'Descubre quién viene',
    'Di sí o no con un toque, también por tus hijos.',
    [
      'Abre el evento para ver quién ha respondido.',
      'Recuérdaselo a los demás con un toque.',
      'Haz tu equipo con quienes pueden jugar.',
    ],
    [['¿Puedo responder por otra persona?', 'Los responsables sí, y los padres por sus hijos.']],
  ],
  selectionManager: [
    'Convoca a todos los equipos a la vez',
    'Los partidos de un día, uno al lado del otro, y quién puede jugar en cada uno.',
    [
      'Abre el gestor de convocatorias desde el calendario y elige un día.',
      'Marca a uno o varios jugadores y elige dónde van a jugar.',
      'Repasa todos los cambios y guárdalos juntos.',
    ],
    [['¿Cuándo se enteran los jugadores?', 'Cuando hayas guardado, no antes.']],
  ],
  importFixtures: [
    'Importa una temporada de partidos',
    'Desde la web de tu liga o desde una hoja de cálculo.',
    [
      'Elige dónde están tus partidos: en una liga, o en un archivo de Excel o CSV.',
      'Indica qué hay en cada columna y cuál es tu equipo.',
      'Asigna cada competición y cada campo una vez. Se aplica a todas las filas con el mismo nombre.',
      'Guarda todo lo que esté listo. Lo que ya está en el calendario no se crea dos veces.',
    ],
    [
      [
        '¿Y si lo dejo a medias?',
        'Importa otra vez el mismo archivo: solo se crean los partidos que faltan.',
      ],
    ],
  ],
  newsfeed: [
    'Comparte los buenos momentos',
    'Resultados, fotos y agradecimientos, para que los vea todo el club.',
    ['Escribe arriba del todo, en las novedades.', 'Añade fotos o un vídeo.', 'Elige quién puede verlo.'],
    [['¿Se puede eliminar una publicación?', 'Sí, quien la escribió y los administradores del club.']],
  ],
  collectingPaymentswithPaymentAccounts: [
    'Prepara las cuentas de cobro',
    'Lo que los miembros pagan en la app va directo a la cuenta del club.',
    [
      'Ten a mano los datos bancarios del club.',
      'Conecta una cuenta para tarjetas, una para domiciliaciones, o las dos.',
      'El proveedor comprueba el club. Tarda uno o dos días.',
    ],
    [
      ['¿Quién ve los datos bancarios?', 'Solo el proveedor. La app nunca los guarda.'],
      [
        '¿Qué le cuesta un pago al club?',
        'El proveedor y la app se quedan cada uno con una pequeña parte. Los informes del centro de pagos muestran ambas en cada pago, y lo que le queda al club.',
      ],
    ],
    [
      [
        'cards',
        'Tarjetas',
        'Los miembros pagan con cualquier tarjeta, y el pago cuenta al momento: va bien para partidos, entradas y la tienda. Algunos bancos piden al titular que lo confirme.',
      ],
      [
        'directDebit',
        'Domiciliación',
        'Cada persona autoriza una vez que el club cobre de su cuenta lo que debe. El pago tarda unos días y le cuesta al club menos que con tarjeta: va bien para cuotas y plazos.',
      ],
    ],
  ],
  products: [
    'Crear productos',
    'Un producto es todo lo que pagan los miembros: una cuota, un partido, una camiseta.',
    [
      'Elige qué tipo de producto es.',
      'Pon el precio y elige quién paga menos.',
      'Deja que se pague a plazos, si quieres.',
    ],
    [['¿Puede cambiar luego un precio?', 'Sí. Quien ya ha pagado conserva el anterior.']],
  ],
  collectMatchFees: [
    'Asignar productos',
    'Cobra el partido a quienes jugaron, sin hucha y sin cambio.',
    ['Abre el partido.', 'Elige la cuota.', 'Marca quién jugó y envíala.'],
    [['¿Y un suplente?', 'Ponle otra cuota, o ninguna.']],
  ],
  paymentsCenter: [
    'Usar el centro de pagos',
    'Mira quién ha pagado, quién no y cuánto ha entrado este mes.',
    [
      'Filtra la lista por equipo o producto.',
      'Envía un recordatorio a quien se retrasa.',
      'Descárgala para tu contabilidad.',
    ],
    [['¿Cuenta el efectivo?', 'Sí. Marca la factura a mano como pagada.']],
  ],
  teams: [
    'Los equipos y quién los lleva',
    'Pon a los miembros en sus equipos y da a cada equipo sus responsables.',
    [
      'Abre la página de un miembro.',
      'Elige sus equipos.',
      'Elige su función en cada uno: jugador, entrenador o responsable.',
    ],
    [['¿Qué puede hacer un responsable?', 'Todo lo relacionado con su equipo, y nada más.']],
  ],
  membersCenter: [
    'El centro de miembros',
    'Todos los miembros en una tabla: búscalos, escríbeles, descarga la lista.',
    [
      'Abre «Centro de miembros» entre las herramientas del club, en un ordenador.',
      'Escribe un nombre, un equipo o cualquier palabra de una fila, y pulsa Intro para añadir otra.',
      'Marca a los miembros que buscas y elige a la derecha qué hacer.',
    ],
    [
      [
        '¿Puedo guardar una lista?',
        'Sí. Descárgala como archivo y ábrela en cualquier hoja de cálculo. Cuídala: contiene datos personales.',
      ],
    ],
  ],
  documents: [
    'Documentos del club',
    'Normas, formularios y ejercicios en un solo sitio, cada uno para quien lo necesita.',
    [
      'Abre los documentos del club.',
      'Crea una carpeta y di quién puede verla.',
      'Arrastra los archivos a la carpeta.',
    ],
    [['¿Qué tamaño puede tener un archivo?', 'Cabe hasta el vídeo de un partido entero.']],
  ],
  chats: [
    'Habla con tus equipos',
    'Cada equipo tiene un chat, con fotos, encuestas y una marca cuando se ha leído.',
    ['Toca el «+» en tus chats.', 'Elige un equipo, o a algunas personas.', 'Escribe.'],
    [['¿Quién ve que lo he leído?', 'Quien escribió el mensaje.']],
  ],
  teamMail: [
    'Escribe a un equipo por correo',
    'Cada equipo tiene su propia dirección, que reenvía un correo a todo el equipo.',
    [
      'Abre la página del equipo y, allí, «Contacto».',
      'Toca la dirección para copiarla.',
      'Escribe a ella desde donde sueles escribir tus correos.',
    ],
    [
      [
        '¿Puedo dejar de recibirlos?',
        'Sí. Elige en los ajustes, en «Preferencias de correo», qué quieres recibir.',
      ],
    ],
  ],
  notifications: [
    'Notificaciones',
    'Lo importante va primero, y nada llega dos veces.',
    ['Permite las notificaciones cuando la app lo pida.', 'Elige en los ajustes de qué quieres enterarte.'],
    [['¿Y si me llegan demasiadas?', 'Silencia cada chat o evento en su propia página.']],
  ],
  website: [
    'Una web que se mantiene al día',
    'Partidos, resultados y noticias llegan solos a la web de tu club.',
    ['Elige vuestras páginas.', 'Dales vuestros colores.', 'Publica.'],
    [['¿Podemos conservar nuestra dirección?', 'Sí. El soporte te ayuda con ello.']],
  ],
  kestro: [
    'Registrarse en el campo',
    'Un código en la entrada muestra quién ha venido, aunque no tenga la app.',
    [
      'Imprime el cartel de vuestro campo.',
      'Cuélgalo en la entrada.',
      'Los visitantes lo escanean con la cámara.',
    ],
    [
      ['¿Quién ve la lista?', 'Solo las personas que el club ha elegido.'],
      ['¿Podemos ver quién sigue allí?', 'No. Los visitantes registran su llegada, pero no su salida.'],
      [
        '¿Pueden registrarse en nuestra tableta?',
        'Sí. Abre la dirección de la sede en el navegador de la tableta y no inicies sesión en ella.',
      ],
    ],
  ],
  strivo: [
    'La liga fitness',
    'Los equipos suman minutos de actividad y suben en la tabla entre partidos.',
    ['Conecta tus datos de salud.', 'Muévete.', 'Mira cómo le va a tu equipo.'],
    [['¿Quién ve mis datos?', 'Tu equipo ve tus minutos, y nada más.']],
  ],
};

/** The Spanish texts of the help page “Your first week”. */
export const firstWeek = {
  heading: 'Tu primera semana',
  description: 'Qué hacer cada día para que el sábado esté aquí todo el club',
  film: { heading: 'Un sábado en el club', description: 'Del primer sí al último gol' },
  article: `<heading>Tu primera semana</heading>
<bodyContent>
<p>Nadie tiene que hacerlo todo en una tarde. Este orden ha funcionado en muchos clubes:</p>
<ol>
<li><strong>Lunes:</strong> pon en la app los colores y el escudo del club.</li>
<li><strong>Martes:</strong> crea los equipos y di quién lleva cada uno.</li>
<li><strong>Miércoles:</strong> envía la invitación a los responsables, y que ellos inviten a sus jugadores.</li>
<li><strong>Jueves:</strong> apunta el partido del sábado en el calendario. Las primeras respuestas llegan en minutos.</li>
</ol>
</bodyContent>`,
  questions: `<question>¿Todos los miembros necesitan la app?</question>
<answer>No. Quien no la tiene recibe correos y puede responder desde ellos.</answer>
<question>¿Pueden repartirse el trabajo dos personas?</question>
<answer>Sí. Haz administradora a cada una desde su propia página.</answer>`,
};
