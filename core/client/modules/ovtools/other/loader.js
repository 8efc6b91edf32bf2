// Loads the page's first script, or explains why it can't run. Written in plain ES2015, so that it also runs in old
// browsers and without a build.
(() => {
  const tooOld = browserGate(navigator.userAgent);

  if (tooOld) showTooOld(tooOld);
  else load("build/bundle.js");

  function load(address) {
    const script = document.createElement("script");
    script.type = "module";
    script.src = address;
    script.onerror = () => add(document.body, "p", `Error loading URL: ${address}`).classList.add("ov-boot-error");
    document.head.appendChild(script);
  }

  /** Returns name and version of a browser that is too old for the client, or an empty text. */
  function browserGate(userAgent) {
    const rules = [
      { name: "Edge (legacy)", version: /\bEdge\/(\d+)/, oldest: Infinity },
      { name: "Chrome", version: /(?:Chrome|Chromium|CriOS)\/(\d+)/, oldest: 100 },
      { name: "Firefox", version: /^(?!.*Seamonkey).*Firefox\/(\d+)/i, oldest: 90 },
      { name: "Safari", version: /Version\/(\d+).* Safari\//, oldest: 15 },
    ];
    const rule = rules.find(({ version }) => version.test(userAgent));
    if (!rule) return "";
    const version = rule.version.exec(userAgent)[1];
    return Number(version) < rule.oldest ? `${rule.name} ${version}` : "";
  }

  function showTooOld(browser) {
    const needed = "(Chrome 100+, Firefox 90+, Safari 15+)";
    document.body.textContent = "";
    const card = add(document.body, "div", "\u26a0");
    card.className = "ov-boot-notice";
    add(card, "h2", "Browser too old");
    add(
      card,
      "p",
      `The Orvane requires a modern browser ${needed}. Detected: ${browser}. Please update your browser, or open it from another computer with an up-to-date browser.`,
    );
    add(card, "h2", "Браузер застарілий");
    add(
      card,
      "p",
      `Orvane потребує сучасного браузера ${needed}. Виявлено: ${browser}. Оновіть браузер або зайдіть з іншого комп'ютера зі свіжим браузером.`,
    );
    add(card, "h2", "Браузер устарел");
    add(
      card,
      "p",
      `Orvane требует современный браузер ${needed}. Обнаружено: ${browser}. Обновите браузер или зайдите с другого компьютера со свежим браузером.`,
    );
  }

  function add(parent, kind, text) {
    const element = document.createElement(kind);
    element.textContent = text;
    parent.appendChild(element);
    return element;
  }
})();
