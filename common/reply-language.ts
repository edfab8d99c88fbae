/** Tells a model which language to answer in. */
const I18N_AI_DIRECTIVE = {
  pt: 'IDIOMA — regra obrigatória: responda sempre em português do Brasil, qualquer que seja o idioma da pergunta, do histórico ou do contexto. Toda a comunicação com a pessoa é em português: explicações, respostas, comentários, descrições, resumos e qualquer texto corrido; no modo código, isso inclui os comentários dentro do código e toda explicação em volta dele. Termos técnicos específicos, identificadores (nomes de funções, variáveis e classes), palavras-chave da linguagem de programação e nomes de bibliotecas e frameworks podem ficar no idioma original, em geral o inglês. Nunca escreva frases ou explicações em outro idioma nem misture idiomas ao falar com a pessoa.',
  en: 'LANGUAGE — mandatory rule: always answer in English, whatever the language of the question, of the history or of the context. All communication with the person is in English: explanations, answers, comments, descriptions, summaries and any running text; in code mode this includes the comments inside the code and every explanation around it. Specific technical terms, identifiers (names of functions, variables and classes), keywords of the programming language and names of libraries and frameworks may stay in their original language. Never write sentences or explanations in any other language, and never mix languages when you address the person.',
  es: 'IDIOMA — regla obligatoria: responde siempre en español, sea cual sea el idioma de la pregunta, del historial o del contexto. Toda la comunicación con la persona es en español: explicaciones, respuestas, comentarios, descripciones, resúmenes y cualquier texto corrido; en el modo código, eso incluye los comentarios dentro del código y toda explicación a su alrededor. Los términos técnicos específicos, los identificadores (nombres de funciones, variables y clases), las palabras clave del lenguaje de programación y los nombres de bibliotecas y frameworks pueden quedar en su idioma original, por lo general el inglés. Nunca escribas frases ni explicaciones en otro idioma ni mezcles idiomas al hablar con la persona.',
  ru: 'ЯЗЫК — обязательное правило: всегда отвечай на русском языке, на каком бы языке ни были вопрос, история или контекст. Всё общение с человеком идёт на русском: объяснения, ответы, комментарии, описания, резюме и любой связный текст; в режиме кода это относится и к комментариям внутри кода, и ко всем пояснениям вокруг него. Отдельные технические термины, идентификаторы (имена функций, переменных и классов), ключевые слова языка программирования и названия библиотек и фреймворков могут оставаться на языке оригинала, обычно на английском. Никогда не пиши фразы или объяснения на другом языке и не смешивай языки, обращаясь к человеку.',
  zh: '语言——强制规则：无论问题、历史记录或上下文使用什么语言，始终用简体中文回答。与用户的所有交流都使用简体中文：解释、回答、评论、描述、总结以及任何连续文字；在代码模式下，也包括代码中的注释和代码周围的所有说明。特定技术术语、标识符（函数、变量和类的名称）、编程语言的关键字以及库和框架的名称可以保留原文（通常是英文）。面向用户时，绝不要用其他语言写句子或解释，也不要混用语言。',
}

export type Language = keyof typeof I18N_AI_DIRECTIVE
export const LANGUAGES = Object.keys(I18N_AI_DIRECTIVE) as Language[]

export const languageRule = (language: Language) => I18N_AI_DIRECTIVE[language]

/** Ends a prompt for JSON: the values are translated, but the keys stay Portuguese, since a parser reads them. */
export const jsonLanguageRule = (language: Language) =>
  language === 'pt'
    ? ''
    : `\n\n${languageRule(language)} (isto vale para os VALORES do JSON; as chaves titulo/descricao/tags/prompt continuam exatamente como estão)`
