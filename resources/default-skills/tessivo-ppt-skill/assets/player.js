// Turns the slides. The number of the one shown stands in the address, so that reloading keeps the place.
(() => {
  const stage = document.querySelector("main");
  const slides = [...stage.children];
  document.body.insertAdjacentHTML(
    "beforeend",
    `<div id="notes" hidden></div><nav><button name="back">上一页</button><button name="next">下一页</button><button name="notes" title="N">备注</button><button name="fullScreen" title="F">全屏</button></nav>`,
  );
  const notes = document.getElementById("notes");
  // Some previews show the page in a frame that may not fill the screen.
  if (!document.fullscreenEnabled) document.querySelector("[name=fullScreen]").remove();
  let current = 0;

  function show(index) {
    current = Math.max(0, Math.min(slides.length - 1, index));
    for (const slide of slides) slide.classList.toggle("current", slide === slides[current]);
    notes.textContent = slides[current].querySelector("aside")?.textContent || "这一页没有备注。";
    try {
      history.replaceState(null, "", `#${current + 1}`);
    } catch {
      // A preview in a frame may not change its address.
    }
  }

  const actions = {
    next: () => show(current + 1),
    back: () => show(current - 1),
    first: () => show(0),
    last: () => show(slides.length - 1),
    notes: () => notes.toggleAttribute("hidden"),
    // Refused in a frame that doesn't allow it.
    fullScreen: () => (document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen()).catch(() => {}),
  };
  const keys = {
    ArrowRight: "next", ArrowDown: "next", PageDown: "next", Space: "next", Enter: "next",
    ArrowLeft: "back", ArrowUp: "back", PageUp: "back", Backspace: "back",
    Home: "first", End: "last", KeyN: "notes", KeyF: "fullScreen",
  };

  addEventListener("keydown", (event) => {
    const action = actions[keys[event.key] ?? keys[event.code]];
    const pressesControl = /^(Space|Enter)$/.test(event.code) && event.target.closest("a, button");
    if (!action || pressesControl || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    action();
  });
  addEventListener("click", ({ target, clientX, detail }) => {
    const button = target.closest("nav button");
    if (button) {
      actions[button.name]();
      // After a click of the mouse the space bar goes on turning slides.
      if (detail > 0) button.blur();
    } else if (!target.closest("a, button, input, #notes") && getSelection().isCollapsed) {
      actions[clientX < innerWidth / 4 ? "back" : "next"]();
    }
  });
  // Quick clicks turn slides and select nothing.
  stage.addEventListener("mousedown", (event) => event.detail > 1 && event.preventDefault());
  new ResizeObserver(() => stage.style.setProperty("--scale", Math.min(stage.clientWidth / 1280, stage.clientHeight / 720))).observe(stage);

  const follow = () => show((Number.parseInt(location.hash.slice(1), 10) || 1) - 1);
  addEventListener("hashchange", follow);
  follow();
})();
