// The controls of a lesson: sliders with a plot, steps that open one by one, questions that explain their answers.
(() => {
  /** A narrower page gets a narrower plot, in which the letters keep their size. */
  const WIDTH = { least: 300, most: 720 };
  const HEIGHT = 400;
  const EDGE = { left: 52, right: 20, top: 28, bottom: 44 };
  const SAMPLES = 480;

  const show = (value) => {
    if (typeof value !== "number" || Number.isNaN(value)) return String(value);
    if (!Number.isFinite(value)) return value > 0 ? "∞" : "−∞";
    const isTiny = Math.abs(value) < 0.001 && Math.abs(value) > 1e-12;
    return String(Number(isTiny ? value.toPrecision(3) : value.toFixed(3))).replace("-", "−");
  };
  const escaped = (text) => String(text).replaceAll("&", "&amp;").replaceAll("<", "&lt;");

  function ticks([low, high], most = 9) {
    const rough = (high - low) / most;
    const power = 10 ** Math.floor(Math.log10(rough));
    const step = power * ([1, 2, 5].find((factor) => factor * power >= rough) ?? 10);
    const values = [];
    for (let count = Math.ceil(low / step); count * step <= high + step / 1e6; count++) values.push(count * step);
    return values;
  }

  function createPlot({ x: across = [-5, 5], y: up = [-5, 5], xLabel = "", yLabel = "" }, room) {
    const whole = Math.max(WIDTH.least, Math.min(WIDTH.most, room));
    const width = whole - EDGE.left - EDGE.right;
    const height = HEIGHT - EDGE.top - EDGE.bottom;
    const toX = (x) => ((x - across[0]) / (across[1] - across[0])) * width;
    const toY = (y) => Math.max(-1e5, Math.min(1e5, ((up[1] - y) / (up[1] - up[0])) * height));
    const parts = [];
    const legend = new Map();
    const paint = ({ color = 0, label } = {}) => {
      if (label) legend.set(label, color);
      return `var(--c${color})`;
    };
    const sample = (f, from, to) =>
      Array.from({ length: SAMPLES + 1 }, (_, index) => from + ((to - from) * index) / SAMPLES).map((x) => [x, f(x)]);
    const path = (points) => {
      let isDown = false;
      const moves = points.map(([x, y]) => {
        const move = isDown ? "L" : "M";
        isDown = Number.isFinite(x) && Number.isFinite(y);
        return isDown ? `${move}${toX(x).toFixed(1)},${toY(y).toFixed(1)}` : "";
      });
      return moves.join("");
    };
    const fill = (points, options) => parts.push(`<path d="${path(points)}Z" fill="${paint(options)}" opacity=".35"/>`);

    const plot = {
      line(points, options = {}) {
        const dashes = options.dashed ? "7 6" : "none";
        parts.push(`<path d="${path(points)}" fill="none" stroke="${paint(options)}" stroke-width="2.5" stroke-dasharray="${dashes}"/>`);
      },
      curve(f, options) {
        const points = sample(f, ...across);
        // From above the plot to below it in one step is a pole, not a line.
        const leaps = (from, to) => Math.max(from, to) > up[1] && Math.min(from, to) < up[0];
        plot.line(points.map(([x, y], index) => [x, index > 0 && leaps(points[index - 1][1], y) ? Number.NaN : y]), options);
      },
      area: (f, from, to, options) => fill([[from, 0], ...sample(f, from, to), [to, 0]], options),
      bar: (x, y, w, options) => fill([[x - w / 2, 0], [x - w / 2, y], [x + w / 2, y], [x + w / 2, 0]], options),
      point(x, y, { color = 0, label = "" } = {}) {
        if (!Number.isFinite(x) || !Number.isFinite(y)) return;
        // To the side and the height where the frame leaves it room.
        const isLeft = toX(x) < width / 2;
        const place = `x="${toX(x) + (isLeft ? 9 : -9)}" y="${toY(y) < 28 ? toY(y) + 22 : toY(y) - 10}"`;
        const words = `<text ${place} text-anchor="${isLeft ? "start" : "end"}" font-size="16">${escaped(label)}</text>`;
        parts.push(`<g fill="var(--c${color})"><circle cx="${toX(x)}" cy="${toY(y)}" r="6"/>${words}</g>`);
      },
    };

    function html() {
      const rule = (value, way) => `<path d="${way}" stroke="var(--${value === 0 ? "muted" : "line"})"/>`;
      const text = (x, y, anchor, words) => `<text x="${x}" y="${y}" text-anchor="${anchor}">${escaped(words)}</text>`;
      const axes = [
        ...ticks(across, width / 70).map((x) => rule(x, `M${toX(x)},0V${height}`) + text(toX(x), height + 20, "middle", show(x))),
        ...ticks(up).map((y) => rule(y, `M0,${toY(y)}H${width}`) + text(-8, toY(y) + 5, "end", show(y))),
        text(width, height + 38, "end", xLabel) + text(0, -12, "start", yLabel),
      ];
      const names = [...legend].map(([label, color]) => `<span style="color:var(--c${color})">━ ${escaped(label)}</span>`);
      // The inner picture cuts off what leaves the frame.
      const picture = `${axes.join("")}<svg width="${width}" height="${height}">${parts.join("")}</svg>`;
      return `<svg viewBox="${-EDGE.left} ${-EDGE.top} ${whole} ${HEIGHT}">${picture}</svg><div class="legend">${names.join("")}</div>`;
    }
    return { plot, html };
  }

  window.lab = (id, frame, draw) => {
    const root = document.getElementById(id);
    if (!root) throw new Error(`没有 id 为 ${id} 的元素；脚本要写在它后面`);
    const controls = [...root.querySelectorAll("input[name], select[name]")];
    const sliders = controls.filter(({ type }) => type === "range");
    for (const slider of sliders) slider.insertAdjacentHTML("afterend", '<output class="value"></output>');
    const valueOf = ({ type, value, checked }) =>
      type === "checkbox" ? checked : type === "range" || type === "number" ? Number(value) : value;

    function update() {
      for (const slider of sliders) slider.nextElementSibling.textContent = show(Number(slider.value));
      const { plot, html } = createPlot(frame, root.querySelector(".plot")?.clientWidth || WIDTH.most);
      const results = draw(Object.fromEntries(controls.map((control) => [control.name, valueOf(control)])), plot) ?? {};
      for (const place of root.querySelectorAll(".plot")) place.innerHTML = html();
      for (const output of root.querySelectorAll("output[name]")) output.textContent = show(results[output.name]);
    }
    root.addEventListener("input", update);
    addEventListener("resize", update);
    update();
  };

  function foldSteps(list) {
    const steps = [...list.children];
    list.insertAdjacentHTML("afterend", "<div><button>下一步</button><button>全部展开</button></div>");
    const buttons = list.nextElementSibling;
    let count = 0;
    const open = (wanted) => {
      count = wanted;
      for (const [index, step] of steps.entries()) step.hidden = index >= count;
      buttons.hidden = count >= steps.length;
    };
    buttons.firstChild.onclick = () => open(count + 1);
    buttons.lastChild.onclick = () => open(steps.length);
    open(1);
  }

  addEventListener("DOMContentLoaded", () => {
    document.querySelectorAll(".steps").forEach(foldSteps);
    for (const question of document.querySelectorAll(".question")) question.setAttribute("aria-live", "polite");
  });
  addEventListener("click", ({ target }) => target.closest?.(".question button")?.classList.add("chosen"));
})();
