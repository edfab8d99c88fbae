/** What the demonstration model says, by language. `{…}` is filled in from the request. */
export const WORDS = {
  pt: {
    /** Matches this language's name in the page's instruction on which language to answer in. */
    asked: /portugu[eê]s|portuguese|португальск|葡萄牙语/i,
    greeting: 'Olá! Que bom ter você aqui.',
    intro:
      'Sou o **modelo de demonstração** do Velmora: um pequeno programa que responde por regras, e *não uma IA*. Tudo à minha volta é de verdade: a thread, o envio, a resposta que chega aos poucos. Só falta um modelo que pense com você.',
    picture: 'Sua imagem chegou inteira até aqui, mas só um modelo com visão consegue dizer o que há nela.',
    code: 'Um exemplo que roda, com as palavras do seu pedido:',
    how: 'Como ligar uma IA de verdade',
    steps: [
      'Abra **Configurações → IA → Adicionar API** e cole a chave do seu fornecedor (OpenAI, DeepSeek, OpenRouter, Gemini…).',
      'Ou instale o **Ollama** neste computador e baixe um modelo: o Velmora o encontra sozinho.',
      'Quem cuida do serviço também pode ligar uma API para todos, antes de iniciar:',
    ],
    seen: 'O que recebi de você',
    table: ['Medida', 'Valor'],
    rows: ['Palavras', 'Caracteres', 'Mensagens suas nesta conversa', 'Imagens'],
    options: [
      'Adicionar a chave de uma API em Configurações',
      'Instalar o Ollama neste computador',
      'Continuar explorando o Velmora com o modelo de demonstração',
    ],
    summary:
      'Esta é uma resposta de demonstração, feita por regras; ligue uma API ou o Ollama para conversar com uma IA.',
    thoughts: [
      'Li o pedido: "{subject}".',
      'Contei {words} palavras e olhei em que língua devo responder.',
      'Não sou uma IA, então não vou inventar uma resposta: vou mostrar como a conversa funciona e como ligar um modelo.',
    ],
    untitled: 'Primeira conversa',
  },
  en: {
    asked: /ingl[eê]s|english|английск|英语|英文/i,
    greeting: 'Hello! Good to have you here.',
    intro:
      "I'm Velmora's **demonstration model**: a small program that answers by rules, and *not an AI*. Everything around me is real: the thread, the sending, the answer that arrives bit by bit. All that is missing is a model that thinks with you.",
    picture: 'Your image arrived here intact, but only a model with vision can tell what is in it.',
    code: 'An example that runs, with the words of your request:',
    how: 'How to connect a real AI',
    steps: [
      'Open **Settings → AI → Add API** and paste the key from your provider (OpenAI, DeepSeek, OpenRouter, Gemini…).',
      'Or install **Ollama** on this computer and download a model: Velmora finds it by itself.',
      'Whoever runs the service can also connect an API for everybody, before starting it:',
    ],
    seen: 'What I received from you',
    table: ['Measure', 'Value'],
    rows: ['Words', 'Characters', 'Your messages in this conversation', 'Images'],
    options: [
      'Add the key of an API in Settings',
      'Install Ollama on this computer',
      'Keep exploring Velmora with the demonstration model',
    ],
    summary: 'This is a demonstration answer, made by rules; connect an API or Ollama to talk with an AI.',
    thoughts: [
      'I read the request: "{subject}".',
      'I counted {words} words and looked up which language to answer in.',
      "I'm not an AI, so I won't make up an answer: I'll show how the conversation works and how to connect a model.",
    ],
    untitled: 'First conversation',
  },
  es: {
    asked: /espa[nñ]h?ol|spanish|испанск|西班牙语/i,
    greeting: '¡Hola! Qué bueno tenerte aquí.',
    intro:
      'Soy el **modelo de demostración** de Velmora: un pequeño programa que responde con reglas fijas, y *no una IA*. Todo a mi alrededor es de verdad: el hilo, el envío, la respuesta que llega poco a poco. Solo falta un modelo que piense contigo.',
    picture: 'Tu imagen llegó entera hasta aquí, pero solo un modelo con visión puede decir qué hay en ella.',
    code: 'Un ejemplo que funciona, con las palabras de tu petición:',
    how: 'Cómo conectar una IA de verdad',
    steps: [
      'Abre **Configuración → IA → Añadir API** y pega la clave de tu proveedor (OpenAI, DeepSeek, OpenRouter, Gemini…).',
      'O instala **Ollama** en este equipo y descarga un modelo: Velmora lo encuentra solo.',
      'Quien administra el servicio también puede conectar una API para todos, antes de iniciarlo:',
    ],
    seen: 'Lo que recibí de ti',
    table: ['Medida', 'Valor'],
    rows: ['Palabras', 'Caracteres', 'Tus mensajes en esta conversación', 'Imágenes'],
    options: [
      'Añadir la clave de una API en Configuración',
      'Instalar Ollama en este equipo',
      'Seguir explorando Velmora con el modelo de demostración',
    ],
    summary:
      'Esta es una respuesta de demostración, hecha con reglas fijas; conecta una API u Ollama para hablar con una IA.',
    thoughts: [
      'Leí tu petición: "{subject}".',
      'Conté {words} palabras y miré en qué idioma debo responder.',
      'No soy una IA, así que no voy a inventar una respuesta: voy a mostrar cómo funciona la conversación y cómo conectar un modelo.',
    ],
    untitled: 'Primera conversación',
  },
  ru: {
    asked: /russ[oai]|ruso|русск|俄语/i,
    greeting: 'Здравствуйте! Рады видеть вас здесь.',
    intro:
      'Я **демонстрационная модель** Velmora: небольшая программа, которая отвечает по правилам, а *не ИИ*. Всё вокруг меня настоящее: тред, отправка, ответ, который приходит по частям. Не хватает только модели, которая будет думать вместе с вами.',
    picture: 'Изображение дошло сюда целиком, но сказать, что на нём, может только модель со зрением.',
    code: 'Рабочий пример со словами вашего запроса:',
    how: 'Как подключить настоящий ИИ',
    steps: [
      'Откройте **Настройки → ИИ → Добавить API** и вставьте ключ своего провайдера (OpenAI, DeepSeek, OpenRouter, Gemini…).',
      'Или установите **Ollama** на этот компьютер и скачайте модель: Velmora найдёт её сама.',
      'Тот, кто управляет сервисом, может подключить API сразу для всех перед запуском:',
    ],
    seen: 'Что я получила от вас',
    table: ['Показатель', 'Значение'],
    rows: ['Слова', 'Символы', 'Ваши сообщения в этом разговоре', 'Изображения'],
    options: [
      'Добавить ключ API в настройках',
      'Установить Ollama на этот компьютер',
      'Продолжить знакомство с Velmora на демонстрационной модели',
    ],
    summary: 'Это демонстрационный ответ, составленный по правилам; подключите API или Ollama, чтобы говорить с ИИ.',
    thoughts: [
      'Запрос прочитан: «{subject}».',
      'Слов в нём: {words}. Проверяю, на каком языке отвечать.',
      'Я не ИИ и не стану выдумывать ответ: покажу, как устроен разговор и как подключить модель.',
    ],
    untitled: 'Первый разговор',
  },
  zh: {
    asked: /chin[eê]s|mandarim|chinese|китайск|中文|汉语/i,
    greeting: '你好！很高兴你来到这里。',
    intro:
      '我是 Velmora 的**演示模型**：一个按规则回答的小程序，并不是 AI。我周围的一切都是真实的：话题、发送、逐字到达的回答。只差一个能和你一起思考的模型。',
    picture: '你的图片已完整送达，但只有支持视觉的模型才能说出图中的内容。',
    code: '一个可以运行的示例，用的是你请求里的文字：',
    how: '如何接入真正的 AI',
    steps: [
      '打开**设置 → AI → 添加 API**，粘贴提供商给你的密钥（OpenAI、DeepSeek、OpenRouter、Gemini……）。',
      '或者在这台电脑上安装 **Ollama** 并下载一个模型：Velmora 会自动找到它。',
      '管理服务的人也可以在启动前为所有人接入一个 API：',
    ],
    seen: '我收到的内容',
    table: ['项目', '数值'],
    rows: ['词数', '字符数', '你在本次对话中的消息数', '图片数'],
    options: ['在设置中添加 API 密钥', '在这台电脑上安装 Ollama', '继续用演示模型体验 Velmora'],
    summary: '这是按规则生成的演示回答；接入 API 或 Ollama，即可与 AI 对话。',
    thoughts: [
      '已读请求：“{subject}”。',
      '共 {words} 个词，并确认了应使用的回答语言。',
      '我不是 AI，不会编造答案：我会展示对话如何运作，以及如何接入模型。',
    ],
    untitled: '第一次对话',
  },
}

export type Words = typeof WORDS.pt
