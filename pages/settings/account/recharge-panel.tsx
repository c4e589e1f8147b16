// Recharges the balance: the person selects an amount, which creates an order with a payment code, and the page waits
// for the payment.
import type { PaymentConfig, PaymentOrder } from "@velmora/shared/types/personal.ts";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { explainRefusal } from "../../rules/errors.ts";
import { Button, type ButtonProps } from "../../ui/button.tsx";
import { Disclosure } from "../../ui/disclosure.tsx";
import { Field } from "../../ui/field.tsx";
import { AlertLine, StatusLine } from "../../ui/message-lines.tsx";
import { TextField } from "../../ui/text-field.tsx";
import { describeRechargeOrder, formatDateTime, parseCustomAmount, pickRechargeOrder } from "./billing-rules.ts";
import { OrderCard } from "./order-card.tsx";
import type { AccountPanelProps, PersonalAccount } from "./use-personal-account.ts";

const POLL_MS = 3000;
const POLLS_PER_VERIFICATION = 4;

/** Either one of the offered amounts or a typed one. By default, the first offered amount. */
interface AmountChoice {
  preset?: number;
  isCustom: boolean;
  text: string;
}

export function RechargePanel({ account }: AccountPanelProps) {
  const { snapshot, busy, message, run } = account;
  const { config, orders = [], error } = snapshot?.payments ?? {};
  const [choice, setChoice] = useState<AmountChoice>({ isCustom: false, text: "" });
  const [selectedId, setSelectedId] = useState<string>();
  /**
   * The id of this payment. It is sent again if the response was lost, so that the service doesn't create a second
   * order.
   */
  const intent = useRef<string>(undefined);
  const order = orders.find(({ id }) => id === selectedId) ?? pickRechargeOrder(orders);
  const now = useOrderPoll(order, account);

  const isLocked = config?.enabled !== true || busy;
  const amount = choice.isCustom ? parseCustomAmount(choice.text, config) : (choice.preset ?? config?.amounts_cny[0]);
  const choose = (change: Partial<AmountChoice>) => {
    intent.current = undefined;
    setChoice({ ...choice, ...change });
  };
  const create = async (yuan: number) => {
    intent.current ??= crypto.randomUUID();
    const { ok } = await run({ action: "payment-create", amount: yuan, intent: intent.current });
    setSelectedId(undefined);
    if (ok) intent.current = undefined;
  };

  return (
    <div className="flex flex-col gap-4">
      <header>
        <p className="text-accent text-xs">为手边的工作补充额度</p>
        <h3 className="mt-1 font-semibold text-xl">补充个人额度</h3>
        {config?.enabled && (
          <p className="mt-1 text-ink-soft">微信扫码支付，到账金额用于这个个人账号的模型与工具调用。</p>
        )}
      </header>
      <div className="flex flex-col gap-1 rounded-lg bg-side px-4 py-3 empty:hidden">
        {config?.enabled !== true && (
          <StatusLine className="font-medium text-ink">
            {config?.disabled_reason ?? (message ? "没能读取个人充值配置。" : "正在读取个人充值配置…")}
          </StatusLine>
        )}
        {config?.notice && <p className="select-text text-ink-soft">{config.notice}</p>}
        <AlertLine>{error && explainRefusal(error)}</AlertLine>
      </div>
      {config && <Amounts config={config} choice={choice} amount={amount} disabled={isLocked} onChange={choose} />}
      <div className="flex gap-2">
        <Button
          disabled={isLocked || amount === undefined || orders.some(({ status }) => status === "PENDING")}
          onClick={() => create(amount!)}
        >
          创建充值订单
        </Button>
        <Button variant="outline" disabled={busy} onClick={() => run({ action: "payments" })}>
          刷新订单
        </Button>
      </div>
      {order && <OrderCard order={order} now={now} account={account} />}
      {orders.length > 0 && (
        <Disclosure title="最近充值订单">
          {orders.map((each) => (
            <Button
              key={each.id}
              variant="ghost"
              aria-pressed={each === order}
              className="h-8 justify-between px-2 font-normal aria-pressed:text-ink"
              onClick={() => setSelectedId(each.id)}
            >
              <span>
                ¥{each.amount_cny} · {formatDateTime(each.created_at)}
              </span>
              <span>{describeRechargeOrder(each, now)}</span>
            </Button>
          ))}
        </Disclosure>
      )}
      {(config?.enabled || orders.length > 0) && (
        <p className="text-ink-soft text-xs">退款申请由平台办理，仅限原订单未使用的实付额度。</p>
      )}
    </div>
  );
}

interface AmountsProps {
  config: PaymentConfig;
  choice: AmountChoice;
  amount: number | undefined;
  disabled: boolean;
  onChange: (change: Partial<AmountChoice>) => void;
}

function Amounts({ config, choice: { isCustom, text }, amount, disabled, onChange }: AmountsProps) {
  const { amounts_cny: presets, custom_min_cny: least, custom_max_cny: most } = config;
  return (
    <>
      <div className="flex flex-wrap gap-2 empty:hidden">
        {presets.map((preset) => (
          <AmountButton
            key={preset}
            aria-pressed={!isCustom && preset === amount}
            disabled={disabled}
            onClick={() => onChange({ isCustom: false, preset })}
          >
            ¥{preset}
          </AmountButton>
        ))}
        {least !== undefined && (
          <AmountButton aria-pressed={isCustom} disabled={disabled} onClick={() => onChange({ isCustom: true })}>
            自定义金额
          </AmountButton>
        )}
      </div>
      {isCustom && least !== undefined && (
        <Field label="充值金额（元）">
          {(id) => (
            <>
              <TextField
                id={id}
                inputMode="numeric"
                pattern="[0-9]+"
                placeholder={`最低 ${least} 元`}
                aria-invalid={text !== "" && amount === undefined}
                className="aria-invalid:border-danger"
                disabled={disabled}
                value={text}
                onChange={({ target }) => onChange({ text: target.value })}
              />
              <small className="text-ink-soft text-xs">
                请输入{most === undefined ? `不少于 ${least}` : `${least}–${most}`}元的整数金额。
              </small>
            </>
          )}
        </Field>
      )}
    </>
  );
}

function AmountButton(props: ButtonProps) {
  const pressed = "aria-pressed:border-accent aria-pressed:bg-accent/10 aria-pressed:text-accent";
  return <Button variant="outline" size="lg" className={`flex-1 ${pressed}`} {...props} />;
}

/** Checks an order regularly until it is paid, and returns the time of the last check. */
function useOrderPoll(order: PaymentOrder | undefined, { busy, run }: PersonalAccount): number {
  const [now, setNow] = useState(Date.now);
  const isBusy = useEffectEvent(() => busy);
  // The effect depends on the id instead of the order, because each snapshot contains a new object, which would restart
  // the counter.
  const pendingId = order?.status === "PENDING" ? order.id : undefined;
  useEffect(() => {
    if (!pendingId) return;
    let polls = 0;
    let isAsking = false;
    const timer = setInterval(async () => {
      setNow(Date.now());
      if (isAsking || isBusy()) return;
      isAsking = true;
      const isVerification = ++polls % POLLS_PER_VERIFICATION === 0;
      await run(isVerification ? { action: "payment-verify", order: pendingId } : { action: "payments" }, true);
      isAsking = false;
    }, POLL_MS);
    return () => clearInterval(timer);
  }, [pendingId, run]);
  return now;
}
